// Which columns find one row of a table?

import { keyColumns } from '../../../shared/schema/key-columns'
import type { SchemaColumn, SchemaInfo, SchemaTable } from '../../../shared/schema/schema-info'

/** The primary key in its order, else the row id that SQLite gives such a table; empty without either. */
export function tablePkNames(schema: SchemaInfo | null, name: string, table: string): string[] {
  const keys = keyColumns(tableColumns(schema, name, table))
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

/** Those that SELECT * gives. */
export function shownColumns(
  schema: SchemaInfo | null,
  name: string,
  table: string,
): SchemaColumn[] {
  return tableColumns(schema, name, table).filter(({ isLeftOut }) => !isLeftOut)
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
