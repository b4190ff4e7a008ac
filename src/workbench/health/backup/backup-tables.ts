// Which tables a backup can be limited to, and what has to come along: the rows of a partitioned table lie in
// its partitions, which pg_dump leaves out unless they are named too.

import type { BackupRequest } from '../../../shared/admin/admin-jobs'
import { relationKey } from '../../../shared/schema/relation-key'
import type { SchemaTable } from '../../../shared/schema/schema-info'

export function offeredTables(tables: readonly SchemaTable[]): SchemaTable[] {
  return tables.filter(
    ({ kind, partitionOf }) => (kind === 'table' || kind === 'partitioned') && !partitionOf,
  )
}

/** Returns the picked tables, each with its partitions of all levels. Throws when one is gone. */
export function tablesToDump(
  tables: readonly SchemaTable[],
  picked: ReadonlySet<string>,
): BackupRequest['tables'] {
  const byKey = new Map(tables.map((table) => [relationKey(table), table]))
  const gone = [...picked].find((key) => !byKey.has(key))
  if (gone !== undefined) {
    const name = (JSON.parse(gone) as string[]).join('.')
    throw new Error(`${name} is no longer in the database. Choose the tables again.`)
  }
  const isWanted = (table: SchemaTable | undefined): boolean => {
    if (!table) return false
    if (picked.has(relationKey(table))) return true
    return !!table.partitionOf && isWanted(byKey.get(relationKey(table.partitionOf)))
  }
  return tables.filter(isWanted).map(({ schema, name }) => ({ schema, table: name }))
}
