// How a table tab looks now, and what of a proposed view would change it.

import type { TableView, ViewColumn } from '../../store/session/agent-card'
import type { WorkbenchTab } from '../../store/session/workbench-tab'

export type CurrentView = Required<{
  readonly [Part in keyof TableView]: NonNullable<TableView[Part]>
}>

/**
 * Hidden columns and filters that are switched off are left out; a filter without an enabled flag
 * counts as on. The fields are picked one by one in a fixed order, because changedParts compares
 * the parts as JSON text.
 */
export function currentView(
  { hiddenColumns, tableSort, filters, pageSize }: WorkbenchTab,
  columns: readonly ViewColumn[],
): CurrentView {
  return {
    columns: columns.map(({ name }) => name).filter((name) => !hiddenColumns.has(name)),
    sort: tableSort.map(({ column, direction }) => ({ column, direction })),
    filters: filters
      .filter(({ enabled }) => enabled !== false)
      .map(({ column, op, value }) => ({ column, op, value })),
    limit: pageSize,
  }
}

export function changedParts(view: TableView, current: CurrentView): TableView {
  const parts = ['columns', 'sort', 'filters', 'limit'] as const
  // A part that the proposal leaves out or sets to null is no change. Order counts: columns b, a
  // differ from a, b.
  const changed = parts.filter(
    (part) => view[part] != null && JSON.stringify(view[part]) !== JSON.stringify(current[part]),
  )
  return Object.fromEntries(changed.map((part) => [part, view[part]]))
}
