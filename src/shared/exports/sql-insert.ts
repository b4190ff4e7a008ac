// How does a row become an INSERT statement that brings back the same values?

import { jsonText } from '../engines/cell-text'
import { POSTGRES_DIALECT, type SqlDialect } from '../engines/sql-dialect'
import { singleQuoted } from '../engines/text-literals'
import { isJson } from '../json-text'
import type { ColumnMeta, Row } from '../results/query-result'
import { clickhouseLiteral } from './clickhouse-literal'
import { duckdbNestedLiteral } from './duckdb-nested-literal'

export const DEFAULT_EXPORT_TABLE = 'target_table'

/** `table` is written as it is, so it comes qualified and quoted. */
export function formatSqlInsert(
  columns: readonly ColumnMeta[],
  row: Readonly<Row>,
  table?: string,
  dialect = POSTGRES_DIALECT,
): string {
  const names = columns.map((column) => dialect.quoteIdent(column.name))
  const values = columns.map((column, index) => sqlLiteral(row[index], column, dialect))
  return `INSERT INTO ${table || DEFAULT_EXPORT_TABLE} (${names.join(', ')}) VALUES (${values.join(', ')});`
}

export function sqlLiteral(
  value: unknown,
  { dataTypeName }: Pick<ColumnMeta, 'dataTypeName'>,
  dialect: SqlDialect = POSTGRES_DIALECT,
): string {
  if (value === null || value === undefined) return 'NULL'
  if (dialect.engine === 'postgres') return postgresLiteral(value, dataTypeName)
  if (dialect.engine === 'clickhouse') return clickhouseLiteral(value, dataTypeName)
  if (typeof value === 'string' && BINARY_TYPES.has(dataTypeName) && HEX_BYTES.test(value)) {
    return `X'${value.slice(2)}'`
  }
  if (dialect.engine === 'duckdb' && typeof value === 'object' && !(value instanceof Date)) {
    return duckdbNestedLiteral(value, dataTypeName)
  }
  return dialect.literal(value)
}

/** PostgreSQL reads bytes from their text, but takes a number or a truth value for no JSON. */
function postgresLiteral(value: unknown, typeName: string): string {
  if (value instanceof Date) return POSTGRES_DIALECT.literal(value)
  if (typeName === 'json' || typeName === 'jsonb') {
    // A string is the document's own text, unless it is the mask that hides one.
    const text = typeof value === 'string' && isJson(value) ? value : jsonText(value)
    return `${singleQuoted(text)}::${typeName}`
  }
  if (typeof value === 'object') return `${singleQuoted(jsonText(value))}::jsonb`
  return POSTGRES_DIALECT.literal(value)
}

// The names under which the drivers report columns of bytes: SQLite's, then MySQL's and DuckDB's.
const BINARY_TYPES = new Set(['bytea', 'blob', 'binary', 'bit', 'geometry'])
const HEX_BYTES = /^\\x[0-9a-fA-F]*$/
