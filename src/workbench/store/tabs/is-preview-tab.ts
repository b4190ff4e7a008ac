import type { WorkbenchTab } from '../session/workbench-tab'

/** Whether the next table may take this tab's place: it was only looked at. */
export function isPreviewTab(tab: WorkbenchTab, tabsWithEdits?: ReadonlySet<string>): boolean {
  return (
    tab.kind === 'table' &&
    tab.preview === true &&
    !tabsWithEdits?.has(tab.id) &&
    tab.page === 0 &&
    tab.filters.length === 0 &&
    tab.tableSort.length === 0 &&
    tab.viewMode === 'data'
  )
}
