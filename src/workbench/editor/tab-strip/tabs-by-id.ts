import type { WorkbenchTab } from '../../store/session/workbench-tab'

const indexes = new WeakMap<readonly WorkbenchTab[], ReadonlyMap<string, WorkbenchTab>>()

/**
 * Returns the tabs by id. The map is built once for each list, since hundreds of tabs and rows look
 * themselves up.
 */
export function tabsById(tabs: readonly WorkbenchTab[]): ReadonlyMap<string, WorkbenchTab> {
  const index = indexes.get(tabs) ?? new Map(tabs.map((tab) => [tab.id, tab]))
  indexes.set(tabs, index)
  return index
}
