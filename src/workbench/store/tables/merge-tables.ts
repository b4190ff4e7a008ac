// After a statement changed a few of thousands of tables: which are to be read again, and how does what was
// read of them replace what was known?

import type { ConnectionEngine } from '../../../shared/connections/connection-config'
import { dialectFor } from '../../../shared/engines/sql-dialect'
import type { SchemaInfo, SchemaTable } from '../../../shared/schema/schema-info'

/** The names to read again, without their schemas: the altered tables, and those whose structure follows them. */
export function namesToRead(
  { tables, foreignKeys }: SchemaInfo,
  altered: readonly string[],
  engine: ConnectionEngine | undefined,
): string[] {
  const names = new Set(altered)
  const spelled = new Set(altered.map((name) => name.toLowerCase()))
  const isMeant = (name: string) => names.has(name) || spelled.has(name.toLowerCase())
  // Adds the partitions of the tables, and the partitions of those.
  for (let before = -1; before < names.size;) {
    before = names.size
    for (const { name, partitionOf } of tables) {
      if (isMeant(name) || (partitionOf && names.has(partitionOf.name))) names.add(name)
    }
  }
  const referring = foreignKeys.filter(({ refTable }) => names.has(refTable))
  for (const { table } of referring) names.add(table)
  // Any view may have changed with its tables.
  const views = dialectFor(engine).viewsFollowTables
    ? tables.filter(({ kind }) => kind === 'view')
    : []
  for (const { name } of views) names.add(name)
  return [...names]
}

interface TablesRead {
  readonly names: readonly string[]
  readonly columnSchemas: readonly string[] // those whose columns were read too
  readonly engine: ConnectionEngine | undefined
}

export function mergeTables(
  held: SchemaInfo,
  part: SchemaInfo,
  { names, columnSchemas, engine }: TablesRead,
): SchemaInfo {
  const named = new Set(names)
  const found = new Map<string, Set<string>>() // by schema
  for (const { schema, name } of part.tables) {
    found.set(schema, (found.get(schema) ?? new Set()).add(name))
  }
  const isRead = (schema: string, name: string) =>
    named.has(name) || found.get(schema)?.has(name) === true
  const withColumns = new Set(columnSchemas)
  const merge = <Entry extends { schema: string; table: string }>(
    before: Entry[] = [],
    read: Entry[] = [],
  ) => [
    ...before.filter(({ schema, table }) => !(withColumns.has(schema) && isRead(schema, table))),
    ...read,
  ]
  return {
    ...part,
    tables: inOrder(
      held.tables.filter(({ schema, name }) => !isRead(schema, name)),
      part.tables,
      engine,
    ),
    columns: merge(held.columns, part.columns),
    foreignKeys: merge(held.foreignKeys, part.foreignKeys),
    indexes: merge(held.indexes, part.indexes),
    ...((held.constraints ?? part.constraints) && {
      constraints: merge(held.constraints, part.constraints),
    }),
    triggers: merge(held.triggers, part.triggers),
  }
}

/** Inserts each table where the server would list it. */
function inOrder(
  known: readonly SchemaTable[],
  read: readonly SchemaTable[],
  engine: ConnectionEngine | undefined,
): SchemaTable[] {
  const { ignoresCase } = dialectFor(engine)
  const orderOf = ({ name }: SchemaTable) => (ignoresCase ? name.toLowerCase() : name)
  const isBehind = (other: SchemaTable, table: SchemaTable) =>
    other.schema === table.schema ? orderOf(other) > orderOf(table) : other.schema > table.schema
  // Both lists are in order, so one walk through them is enough for thousands of tables.
  const merged: SchemaTable[] = []
  let at = 0
  for (const table of read) {
    while (at < known.length && !isBehind(known[at]!, table)) merged.push(known[at++]!)
    merged.push(table)
  }
  return merged.concat(known.slice(at))
}
