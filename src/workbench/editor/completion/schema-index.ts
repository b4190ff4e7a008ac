// Finds tables, columns and keys by name without walking through the whole schema at each key press. The
// index of a schema is built on first use, and freed together with the schema.

import type {
  SchemaColumn,
  SchemaForeignKey,
  SchemaInfo,
  SchemaRoutine,
  SchemaTable,
} from '../../../shared/schema/schema-info'
import { groupBy } from '../../base/group-by'
import { once } from '../../base/once'

export interface SchemaIndex {
  schemaNamed(name: string): string | undefined
  tablesIn(schema: string): readonly SchemaTable[]
  /** Returns the table of the preferred schema, or else of any schema that has one. */
  tableNamed(name: string, preferredSchema: string | undefined): SchemaTable | undefined
  /** Returns the functions of that name, of the schema if one is given. */
  functionsNamed(name: string, schema: string | undefined): readonly SchemaRoutine[]
  columnsOf(table: TableName): readonly SchemaColumn[]
  /** Returns the foreign keys of the table and those that refer to it. */
  keysOf(table: TableName): readonly SchemaForeignKey[]
}

export interface TableName {
  readonly schema: string
  readonly name: string
}

const indexes = new WeakMap<SchemaInfo, SchemaIndex>()

export function schemaIndex(schema: SchemaInfo): SchemaIndex {
  const known = indexes.get(schema)
  if (known) return known
  const index = createIndex(schema)
  indexes.set(schema, index)
  return index
}

// Each map is made when it is first needed: a list of tables does not wait for a hundred thousand columns.
function createIndex({ schemas, tables, columns, foreignKeys, routines }: SchemaInfo): SchemaIndex {
  const bySchema = once(() => groupBy(tables, (table) => lower(table.schema)))
  const byName = once(() => groupBy(tables, (table) => lower(table.name)))
  const routinesByName = once(() => groupBy(routines, (routine) => lower(routine.name)))
  const columnsByTable = once(() => groupBy(columns, ({ schema, table }) => key(schema, table)))
  const keysByTable = once(() => groupBy(foreignKeys, ({ schema, table }) => key(schema, table)))
  const keysByTarget = once(() =>
    groupBy(foreignKeys, ({ refSchema, refTable }) => key(refSchema, refTable)),
  )
  return {
    schemaNamed: (name) => schemas.find((schema) => lower(schema.name) === lower(name))?.name,
    tablesIn: (schema) => bySchema().get(lower(schema)) ?? [],
    tableNamed(name, preferredSchema) {
      const named = byName().get(lower(name)) ?? []
      const preferred = named.filter(({ schema }) => schema === preferredSchema)
      const candidates = preferred.length > 0 ? preferred : named
      return candidates.find((table) => table.name === name) ?? candidates[0]
    },
    functionsNamed: (name, schema) =>
      (routinesByName().get(lower(name)) ?? []).filter(
        (routine) => schema === undefined || lower(routine.schema) === lower(schema),
      ),
    columnsOf: ({ schema, name }) => columnsByTable().get(key(schema, name)) ?? [],
    keysOf({ schema, name }) {
      const own = keysByTable().get(key(schema, name)) ?? []
      const pointing = keysByTarget().get(key(schema, name)) ?? []
      return [...own, ...pointing.filter((foreignKey) => !own.includes(foreignKey))]
    },
  }
}

const lower = (name: string) => name.toLowerCase()
const key = (schema: string, table: string) => `${lower(schema)}\n${lower(table)}`
