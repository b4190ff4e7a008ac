// Reads the values of catalogue queries and Redis replies, in which large numbers arrive as text.

import type { QueryResult } from '../../../shared/results/query-result'

export type CheckRow = Readonly<Record<string, unknown>>

/** Turns each row into a record with the column names as its keys. */
export function rowRecords({ columns, rows }: Pick<QueryResult, 'columns' | 'rows'>): CheckRow[] {
  return rows.map((row) => Object.fromEntries(columns.map(({ name }, at) => [name, row[at]])))
}

/** Null when there is no number. */
export function numberOrNull(value: unknown): number | null {
  if (typeof value === 'string' && value.trim() === '') return null
  const number = typeof value === 'number' ? value : typeof value === 'string' ? Number(value) : NaN
  return Number.isFinite(number) ? number : null
}

export function numberOf(value: unknown, fallback = 0): number {
  return numberOrNull(value) ?? fallback
}

export function textOf(value: unknown, fallback = ''): string {
  return value === null || value === undefined ? fallback : String(value as string)
}

export function isTrue(value: unknown): boolean {
  return value === true || value === 't' || value === 'true' || value === 1 || value === '1'
}
