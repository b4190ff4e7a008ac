import { useMemo } from 'react'
import { useSession } from '../../store/use-session'
import type { WorkbenchTab } from '../../store/tabs/workbench-tab'
import { outgoingFks, type ForeignKeyGroup } from './foreign-key-group'

/** By column name; a column in several keys follows the first. */
export type OutgoingKeys = ReadonlyMap<string, ForeignKeyGroup>

/** The same map while the schema stays the same. */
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
