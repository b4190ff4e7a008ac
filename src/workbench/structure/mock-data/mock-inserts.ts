// The statements that insert made-up rows: as many rows with each as the engine takes values for.

import type { SqlDialect } from '../../../shared/engines/sql-dialect'
import type { MockValue } from './generators'

const MAX_BIND_PARAMS = 60_000
const MOST_BIND_PARAMS = 65_000 // of PostgreSQL and MySQL, with some to spare
const MAX_SQLITE_PARAMS = 32_000

export interface InsertBatch {
  readonly sql: string
  readonly params: readonly MockValue[]
  readonly rows: number
}

export interface MockRows {
  readonly schema: string
  readonly table: string
  readonly columns: readonly string[]
  readonly count: number
  /** A value by the places of its column and row; undefined for the column's default. */
  readonly cell: (column: number, row: number) => MockValue | undefined
  readonly maxParams?: number
}

export function buildMockInserts(
  { schema, table, columns, count, cell, maxParams = MAX_BIND_PARAMS }: MockRows,
  { engine, quoteIdent, qualify }: SqlDialect,
): InsertBatch[] {
  const budget = Math.min(maxParams, engine === 'sqlite' ? MAX_SQLITE_PARAMS : MOST_BIND_PARAMS)
  const perBatch = Math.max(1, Math.floor(budget / Math.max(1, columns.length)))
  const names = columns.map(quoteIdent).join(', ')
  const head = `INSERT INTO ${qualify(schema, table)} (${names}) VALUES\n`

  const batches: InsertBatch[] = []
  for (let first = 0; first < count; first += perBatch) {
    const rows = Math.min(perBatch, count - first)
    const params: MockValue[] = []
    const written = (value: MockValue | undefined) => {
      if (value === undefined) return 'DEFAULT'
      return value === null ? 'NULL' : `$${params.push(value)}`
    }
    const tuples = Array.from({ length: rows }, (_, offset) => {
      return `(${columns.map((_, column) => written(cell(column, first + offset))).join(', ')})`
    })
    batches.push({ sql: head + tuples.join(',\n'), params, rows })
  }
  return batches
}
