// How does a row become an INSERT statement that brings back the same values?

import { bytesText, jsonText } from '../engines/cell-text'
import { POSTGRES_DIALECT, type SqlDialect } from '../engines/sql-dialect'
import { postgresText } from '../engines/text-literals'
import type { InsertRules } from './export-job'
import { isJson } from '../json-text'
import type { ColumnMeta, Row } from '../results/query-result'
import { clickhouseLiteral } from './clickhouse-literal'
import { duckdbNestedLiteral } from './duckdb-nested-literal'

export const DEFAULT_EXPORT_TABLE = 'target_table'

export interface InsertOptions {
  readonly table?: string | undefined // written as it is, so it comes qualified and quoted
  readonly rules?: InsertRules | undefined
  readonly dialect?: SqlDialect | undefined
}

/** Returns what writes one row, so that the names are put together once. */
export function insertFormatter(
  columns: readonly ColumnMeta[],
  options: InsertOptions,
): (row: Readonly<Row>) => string {
  const indexed = columns.map((column, index) => ({ ...column, index }))
  const written = insertableColumns(indexed, options.rules)
  const start = insertStart(written, options)
  return (row) => {
    const values = written.map((column) => sqlLiteral(row[column.index], column, options.dialect))
    return `${start} (${values.join(', ')});`
  }
}

/** Leaves out the columns that the server computes, unless there are no others. */
export function insertableColumns<Column extends Pick<ColumnMeta, 'name'>>(
  columns: readonly Column[],
  rules?: InsertRules,
): readonly Column[] {
  const kept = columns.filter(({ name }) => !rules?.computed.includes(name))
  return kept.length > 0 ? kept : columns
}

/** An INSERT statement up to its values. */
export function insertStart(
  columns: readonly Pick<ColumnMeta, 'name'>[],
  { table, rules, dialect = POSTGRES_DIALECT }: InsertOptions,
): string {
  const names = columns.map(({ name }) => dialect.quoteIdent(name)).join(', ')
  const isIdentityWritten = columns.some(({ name }) => name === rules?.identity)
  const clause = isIdentityWritten ? ' OVERRIDING SYSTEM VALUE' : ''
  return `INSERT INTO ${table || DEFAULT_EXPORT_TABLE} (${names})${clause} VALUES`
}

export function sqlLiteral(
  value: unknown,
  { dataTypeName, onlyTexts }: Pick<ColumnMeta, 'dataTypeName' | 'onlyTexts'>,
  dialect: SqlDialect = POSTGRES_DIALECT,
): string {
  if (value === null || value === undefined) return 'NULL'
  if (dialect.engine === 'postgres') return postgresLiteral(value, dataTypeName)
  if (dialect.engine === 'clickhouse') return clickhouseLiteral(value, dataTypeName, onlyTexts)
  if (typeof value === 'string' && HEX_BYTES.test(value) && holdsBytes(dataTypeName, dialect)) {
    return `X'${value.slice(2)}'`
  }
  if (value instanceof Uint8Array) return `X'${bytesText(value).slice(2)}'`
  if (dialect.engine === 'duckdb' && typeof value === 'object' && !(value instanceof Date)) {
    return duckdbNestedLiteral(value, dataTypeName)
  }
  return dialect.literal(value)
}

/** PostgreSQL converts a text to bytes by itself, but no number or boolean to JSON. */
function postgresLiteral(value: unknown, typeName: string): string {
  if (value instanceof Date) return POSTGRES_DIALECT.literal(value)
  if (typeName === 'json' || typeName === 'jsonb') {
    // A string is the document's own text, unless it is the mask that hides one.
    const text = typeof value === 'string' && isJson(value) ? value : jsonText(value)
    return `${postgresText(text)}::${typeName}`
  }
  if (typeof value === 'object') return `${postgresText(jsonText(value))}::jsonb`
  return POSTGRES_DIALECT.literal(value)
}

const HEX_BYTES = /^\\x(?:[0-9a-f]{2})*$/i

/**
 * Whether a text such as \x00ff stands for bytes. SQLite allows bytes in a column of any type, such
 * as GUID; only in a text column might it be a text.
 */
function holdsBytes(typeName: string, { engine }: SqlDialect): boolean {
  if (engine === 'sqlite') return !/char|clob|text/.test(typeName)
  return BINARY_TYPES.has(typeName)
}

// The names under which the drivers of MySQL and DuckDB report columns of bytes.
const BINARY_TYPES = new Set(['blob', 'binary', 'bit', 'geometry'])
