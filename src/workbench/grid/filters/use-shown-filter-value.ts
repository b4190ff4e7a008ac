// How a filter's value reads while others may be looking: masked like the column that it filters, and like
// the column that its key refers to, since it may come from there.

import { useColumnMasking } from '../../store/presentation/use-column-masking'
import { useActiveTabSelect } from '../../store/panes/use-active-tab'
import type { TableFilter } from '../../store/session/workbench-tab'
import { useSession } from '../../store/use-session'

export function useShownFilterValue({
  column,
  value,
}: Pick<TableFilter, 'column' | 'value'>): string {
  const { id, schema, table } = useActiveTabSelect((tab) => ({
    id: tab?.id,
    schema: tab?.tableSchema,
    table: tab?.tableName,
  }))
  const referenced = useSession(
    (session) =>
      session.schema?.foreignKeys.find(
        (key) => key.schema === schema && key.table === table && key.column === column,
      )?.refColumn,
  )
  const asShownHere = useColumnMasking(id)
  const asShownThere = useColumnMasking(undefined)
  const text = asShownHere(column, value)
  return text === value && referenced !== undefined ? asShownThere(referenced, value) : text
}
