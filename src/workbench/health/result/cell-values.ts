// What does a cell of a catalogue hold? Large numbers and numerics arrive as text, and so does all of Redis.

import type { QueryResult } from '../../../shared/results/query-result'

export type CheckRow = Readonly<Record<string, unknown>>

/** Each row by the names of its columns. */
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
