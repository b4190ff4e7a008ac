import type { WorkbenchTab } from '../../store/tabs/workbench-tab'

const indexes = new WeakMap<readonly WorkbenchTab[], ReadonlyMap<string, WorkbenchTab>>()

/** Made once for each list of tabs, which hundreds of tabs and rows would otherwise search one by one. */
export function tabsById(tabs: readonly WorkbenchTab[]): ReadonlyMap<string, WorkbenchTab> {
  const index = indexes.get(tabs) ?? new Map(tabs.map((tab) => [tab.id, tab]))
  indexes.set(tabs, index)
  return index
}
