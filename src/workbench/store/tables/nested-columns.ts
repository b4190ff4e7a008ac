// How is a whole list, tuple, map or document looked for in ClickHouse? The server compares none of them with a
// text, so both sides become the text that it writes itself.

import type { SqlDialect } from '../../../shared/engines/sql-dialect'
import {
  clickhouseLiteral,
  isNestedClickhouseType,
} from '../../../shared/exports/clickhouse-literal'
import { isJson } from '../../../shared/json-text'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import type { TableFilter } from '../tabs/workbench-tab'
import { tableColumns } from './table-key'

/** The types of such columns by their names. */
export type NestedColumns = ReadonlyMap<string, string>

export function nestedColumns(
  schema: SchemaInfo | null,
  engine: string | undefined,
  { schema: name, table }: { readonly schema: string; readonly table: string },
): NestedColumns {
  if (engine !== 'clickhouse') return new Map()
  return new Map(
    tableColumns(schema, name, table)
      .filter(({ dataType }) => isNestedClickhouseType(dataType))
      .map((column) => [column.name, column.dataType]),
  )
}

/** Undefined for a filter that is no such comparison. */
export function nestedFilterClause(
  { column, op, value }: TableFilter,
  add: (value: unknown) => string,
  { quoteIdent, quoteText, textCast }: SqlDialect,
  columns?: NestedColumns,
): string | undefined {
  const type = columns?.get(column)
  if (type === undefined || value.trim() === '' || (op !== '=' && op !== '!=')) return undefined
  // A cell shows JSON; anybody may also write what ClickHouse does.
  const wanted = isJson(value)
    ? textCast(`CAST(${clickhouseLiteral(value, type)}, ${quoteText(type)})`)
    : add(value)
  return `${textCast(quoteIdent(column))} ${op} ${wanted}`
}
