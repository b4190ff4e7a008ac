// The foreign keys that lead from a table and to it. The schema lists them by column; here the columns of one
// key stand together, because only together do they name a row.

import type { SchemaForeignKey } from '../../../shared/schema/schema-info'

export interface ForeignKeyGroup {
  readonly key: string
  readonly schema: string
  readonly table: string // that refers to the other
  readonly refSchema: string
  readonly refTable: string
  readonly constraint?: string | undefined
  readonly pairs: readonly { readonly column: string; readonly refColumn: string }[]
}

type ForeignKeys = readonly SchemaForeignKey[] | undefined

export function outgoingFks(keys: ForeignKeys, schema: string, table: string): ForeignKeyGroup[] {
  return groupForeignKeys(
    (keys ?? []).filter((key) => key.schema === schema && key.table === table),
  )
}

export function incomingFks(keys: ForeignKeys, schema: string, table: string): ForeignKeyGroup[] {
  return groupForeignKeys(
    (keys ?? []).filter((key) => key.refSchema === schema && key.refTable === table),
  )
}

export function groupForeignKeys(rows: readonly SchemaForeignKey[]): ForeignKeyGroup[] {
  const groups = new Map<string, ForeignKeyGroup>()
  for (const { schema, table, column, refSchema, refTable, refColumn, constraint } of rows) {
    const key = [schema, table, constraint ?? `${refSchema}.${refTable}`].join('.')
    const group = groups.get(key) ?? {
      key,
      schema,
      table,
      refSchema,
      refTable,
      constraint,
      pairs: [],
    }
    groups.set(key, { ...group, pairs: [...group.pairs, { column, refColumn }] })
  }
  return [...groups.values()]
}

/** "order_items.order_id", or with several columns "order_items.(order_id, line)". */
export function describeIncoming({ table, pairs }: ForeignKeyGroup): string {
  const columns = pairs.map(({ column }) => column).join(', ')
  return `${table}.${pairs.length > 1 ? `(${columns})` : columns}`
}
