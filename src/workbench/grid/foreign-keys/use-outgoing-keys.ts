import { useMemo } from 'react'
import { useSession } from '../../store/use-session'
import type { WorkbenchTab } from '../../store/session/workbench-tab'
import { outgoingFks, type ForeignKeyGroup } from './foreign-key-group'

/** The foreign keys of a table by column name. A column in several keys gets the first. */
export type OutgoingKeys = ReadonlyMap<string, ForeignKeyGroup>

/** Returns the table's foreign keys, as the same map while the schema stays the same. */
export function useOutgoingKeys({ kind, tableSchema, tableName }: WorkbenchTab): OutgoingKeys {
  const isTable = kind === 'table'
  const foreignKeys = useSession((session) => (isTable ? session.schema?.foreignKeys : undefined))
  return useMemo(() => {
    const keys = new Map<string, ForeignKeyGroup>()
    for (const group of outgoingFks(foreignKeys, tableSchema ?? '', tableName ?? '')) {
      for (const { column } of group.pairs) if (!keys.has(column)) keys.set(column, group)
    }
    return keys
  }, [foreignKeys, tableSchema, tableName])
}
