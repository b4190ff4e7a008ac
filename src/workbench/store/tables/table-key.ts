// Which columns find one row of a table?

import type { SqlDialect } from '../../../shared/engines/sql-dialect'
import { keyColumns } from '../../../shared/schema/key-columns'
import type { SchemaColumn, SchemaInfo, SchemaTable } from '../../../shared/schema/schema-info'

/**
 * The primary key in its order, else the row id that SQLite gives such a table; empty without either, or where
 * the account may not read it.
 */
export function tablePkNames(schema: SchemaInfo | null, name: string, table: string): string[] {
  const keys = keyColumns(tableColumns(schema, name, table))
  if (keys.some(({ isReadable }) => isReadable === false)) return []
  if (keys.length > 0) return keys.map((column) => column.name)
  const rowId = findTable(schema, name, table)?.implicitRowid
  return rowId === undefined ? [] : [rowId]
}

export function findTable(
  schema: SchemaInfo | null,
  name: string,
  table: string,
): SchemaTable | undefined {
  return schema?.tables.find((entry) => entry.schema === name && entry.name === table)
}

/** The types of some columns of a table, by the names of the columns. */
export type ColumnTypes = ReadonlyMap<string, string>

/** Of the columns whose type is a wanted one. */
export function columnTypes(
  schema: SchemaInfo | null,
  { schema: name, table }: { readonly schema: string; readonly table: string },
  isWanted: ((type: string) => boolean) | undefined,
): ColumnTypes {
  if (!isWanted) return new Map()
  const columns = tableColumns(schema, name, table).filter(({ dataType }) => isWanted(dataType))
  return new Map(columns.map((column) => [column.name, column.dataType]))
}

/** Those that SELECT * gives, or would if the account were allowed to read the others. */
export function shownColumns(
  schema: SchemaInfo | null,
  name: string,
  table: string,
): SchemaColumn[] {
  return tableColumns(schema, name, table).filter(
    ({ isLeftOut, isReadable }) => !isLeftOut && isReadable !== false,
  )
}

/** Whether SELECT * is refused, since the account may read only some of the columns. */
export function isPartlyReadable(schema: SchemaInfo | null, name: string, table: string): boolean {
  return tableColumns(schema, name, table).some(({ isReadable }) => isReadable !== undefined)
}

/** All columns of a table, for behind a SELECT. */
export function starOf(
  schema: SchemaInfo | null,
  name: string,
  table: string,
  { quoteIdent }: Pick<SqlDialect, 'quoteIdent'>,
): string {
  if (!isPartlyReadable(schema, name, table)) return '*'
  const names = shownColumns(schema, name, table).map((column) => quoteIdent(column.name))
  return names.join(', ') || '*'
}

/** In their order in the table; empty while they are not loaded. */
export function tableColumns(
  schema: SchemaInfo | null,
  name: string,
  table: string,
): SchemaColumn[] {
  const columns = schema?.columns.filter((entry) => entry.schema === name && entry.table === table)
  return (columns ?? []).sort((a, b) => a.ordinal - b.ordinal)
}
