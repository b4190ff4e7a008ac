import type { WorkbenchTab } from '../../store/session/workbench-tab'

/** What a tab is called when it is saved, unless the user types something else. */
export function suggestedName(tab: WorkbenchTab): string {
  const { kind, title, tableSchema, tableName, filters, tableSort, hiddenColumns } = tab
  if (kind !== 'table') return title
  const marks = [
    ...(filters.length > 0 ? [`${filters.length}f`] : []),
    ...(tableSort.length > 0 ? ['sorted'] : []),
    ...(hiddenColumns.size > 0 ? ['cols'] : []),
  ]
  const table = tableSchema === 'public' ? `${tableName}` : `${tableSchema}.${tableName}`
  return marks.length > 0 ? `${table} (${marks.join(' · ')})` : table
}
