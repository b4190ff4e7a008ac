// Which columns does a server not compare with the text that their cells show, and how does a filter look for
// such a value? ClickHouse compares no list, tuple, map or document with a text, so both sides become the text
// that it writes itself. DuckDB reads neither maps nor unions from JSON. MySQL shows a float with six digits and
// compares all of it. PostgreSQL has no equality for documents kept as text, and for shapes one of their size.

import type { SqlDialect } from '../../../shared/engines/sql-dialect'
import {
  clickhouseLiteral,
  isNestedClickhouseType,
} from '../../../shared/exports/clickhouse-literal'
import { duckdbNestedLiteral } from '../../../shared/exports/duckdb-nested-literal'
import { isJson } from '../../../shared/json-text'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import type { TableFilter } from '../tabs/workbench-tab'
import { columnTypes, type ColumnTypes } from './table-key'

export function filterExceptions(
  schema: SchemaInfo | null,
  engine: string | undefined,
  table: { readonly schema: string; readonly table: string },
): ColumnTypes {
  return columnTypes(schema, table, exceptions[engine ?? ''])
}

const exceptions: Record<string, ((type: string) => boolean) | undefined> = {
  clickhouse: isNestedClickhouseType,
  duckdb: (type) => /^(?:map|union)\(/.test(type),
  mysql: (type) => /^float\b/i.test(type),
  postgres: (type) => /^(?:json|jsonpath|xml|point|lseg|line|box|path|polygon|circle)$/.test(type),
}

/** Undefined for a filter that is no such comparison. */
export function exceptionClause(
  { column, op, value }: TableFilter,
  add: (value: unknown) => string,
  { engine, quoteIdent, quoteText, textCast }: SqlDialect,
  columns?: ColumnTypes,
): string | undefined {
  const type = columns?.get(column)
  if (type === undefined || value.trim() === '' || (op !== '=' && op !== '!=')) return undefined
  const name = quoteIdent(column)
  if (engine === 'mysql') {
    // What the cell shows, or the whole number, which somebody may know: of 1234567 it shows 1234570.
    return `${add(value)} ${op === '=' ? 'IN' : 'NOT IN'} (${name}, ${textCast(name)} + 0)`
  }
  if (engine === 'postgres' && type === 'json' && isJson(value)) {
    return `${name}::jsonb ${op} ${add(value)}::jsonb` // whatever blanks the document is kept with
  }
  if (engine === 'postgres') return `${textCast(name)} ${op} ${add(value)}`
  // A cell shows JSON; anybody may also write what the server does.
  if (!isJson(value)) return `${textCast(name)} ${op} ${add(value)}`
  if (engine === 'duckdb') return `${name} ${op} ${duckdbNestedLiteral(JSON.parse(value), type)}`
  const wanted = `CAST(${clickhouseLiteral(value, type)}, ${quoteText(type)})`
  return `${textCast(name)} ${op} ${textCast(wanted)}`
}
