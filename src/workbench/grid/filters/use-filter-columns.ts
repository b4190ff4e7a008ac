import { useMemo } from 'react'
import type { SchemaColumn } from '../../../shared/schema/schema-info'
import { useActiveTabSelect } from '../../store/panes/use-active-tab'
import { useSession } from '../../store/use-session'
import { tableColumns } from '../../store/tables/table-key'

/** The columns of the shown table, in their order; none while they are not loaded. */
export function useFilterColumns(): readonly SchemaColumn[] {
  const schema = useSession((session) => session.schema)
  const { name, table } = useActiveTabSelect((tab) => ({
    name: tab?.tableSchema ?? '',
    table: tab?.tableName ?? '',
  }))
  return useMemo(() => tableColumns(schema, name, table), [schema, name, table])
}
