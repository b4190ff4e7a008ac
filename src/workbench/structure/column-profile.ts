// What DuckDB finds out about the columns of a table when it reads it once.

import { jsonText } from '../../shared/engines/cell-text'
import { DUCKDB } from '../../shared/engines/sql-dialect'
import type { QueryResult } from '../../shared/results/query-result'
import { ipc } from '../base/ipc'

export interface ColumnProfile {
  readonly column: string
  readonly type: string
  /**
   * From 0 to 100: one null in four rows is 25.
   */
  readonly nullPercent: number | null
  readonly distinct: number | null // an estimate
  readonly min: string | null
  readonly max: string | null
}

/**
 * The time covers the whole round trip and the parsing, not just DuckDB's own work. A failed query
 * rejects the promise.
 */
export async function profileColumns(schema: string, table: string) {
  const startedAt = performance.now()
  const sql = `SUMMARIZE ${DUCKDB.qualify(schema, table)}`
  const rows = parseSummarize(await ipc.query.run(sql, undefined, { internal: true }))
  return { rows, ms: Math.round(performance.now() - startedAt) }
}

export function parseSummarize({
  columns,
  rows,
}: Pick<QueryResult, 'columns' | 'rows'>): ColumnProfile[] {
  // Columns are found by name, so their order in the answer does not matter. One that is missing
  // gets -1, and row[-1] is undefined, which ends up as null in the profile.
  const indexOf = (name: string) => columns.findIndex((column) => column.name === name)
  const [name, type, nullPercent, distinct, min, max] = [
    ...['column_name', 'column_type', 'null_percentage', 'approx_unique', 'min', 'max'],
  ].map(indexOf) as [number, number, number, number, number, number]
  // Without names the rows cannot be told apart, so the answer is not taken for a summary.
  if (name < 0) return []
  return rows.map((row) => ({
    column: textOf(row[name]) ?? '',
    type: (textOf(row[type]) ?? '').toLowerCase(),
    nullPercent: numberOf(row[nullPercent]),
    distinct: numberOf(row[distinct]),
    min: textOf(row[min]),
    max: textOf(row[max]),
  }))
}

function textOf(cell: unknown): string | null {
  if (cell === null || cell === undefined) return null
  return typeof cell === 'object' ? jsonText(cell) : String(cell)
}

function numberOf(cell: unknown): number | null {
  // Null and empty text are tested apart, because Number turns both into 0.
  const text = textOf(cell)
  const number = Number(text)
  return text === null || text === '' || !Number.isFinite(number) ? null : number
}
