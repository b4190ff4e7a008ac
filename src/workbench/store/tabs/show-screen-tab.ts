// The screens of Redis and OpenSearch stand in tabs. Most have one tab each, which is shown again when it is
// open already.

import type { SessionGet, SessionSet } from '../session/session'
import { createEmptyTab, type WorkbenchTab } from '../session/workbench-tab'

export type ScreenTab = Pick<WorkbenchTab, 'kind' | 'title'> & Partial<WorkbenchTab>

/** `isSame` finds the tab that already shows this; without it, a new one opens every time. */
export function showScreenTab(
  set: SessionSet,
  get: SessionGet,
  screen: ScreenTab,
  isSame: (tab: WorkbenchTab) => boolean = () => false,
): void {
  const { tabs, settings } = get()
  const open = tabs.find(isSame)
  const tab = open ?? { ...createEmptyTab(settings.defaultPageSize), ...screen }
  set({ tabs: open ? tabs : [...tabs, tab], activeTabId: tab.id, canvasMode: 'database' })
}
