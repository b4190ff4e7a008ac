// The tabs of the window.

import type { TabViewMode, WorkbenchTab } from './workbench-tab'

export interface TabsSlice {
  tabs: readonly WorkbenchTab[] // never empty
  activeTabId: string
  tabsConnectionId: string | null // whose strip this is
  /** After a write of the strip failed, the texts that a restart would bring back; otherwise null. */
  lastStoredSql: ReadonlySet<string> | null
  tabsSetAside: ReadonlyMap<string, TabsSetAside> // by connection
  closeTabsRequest: CloseTabsRequest | null

  addTab(): void
  openSqlInNewTab(
    sql: string,
    options?: { title?: string; clean?: boolean; fileName?: string; behind?: boolean },
  ): string
  openErDiagram(scope: { schema?: string; tables?: readonly string[] }): void
  openPgListen(): void
  closeTab(id: string): void
  closeTabsNow(ids: readonly string[]): void
  /** Asks first if anything would be lost. A tab that is just saving goes to the back, and closes once it has saved. */
  requestCloseTabs(ids: readonly string[]): void
  confirmCloseTabs(): void
  cancelCloseTabs(): void
  duplicateTab(id: string): void
  renameTab(id: string, title: string): void
  renameActiveTab(title: string): void
  pinTab(id: string): void
  moveTab(id: string, index: number): void
  /** `sql` is the text that was saved, if the tab may have changed since. */
  markTabClean(id: string, patch?: { title?: string; fileName?: string; sql?: string }): void
  setActiveTab(id: string): void
  /** Reads the rows of a table tab that comes into sight for the first time. */
  loadShownTab(id: string): void
  setTabViewMode(mode: TabViewMode): void
}

/** The tabs of a connection that was left, when storage could not bring all of them back. */
export interface TabsSetAside {
  readonly tabs: readonly WorkbenchTab[]
  readonly activeTabId: string
  readonly unsavedCount: number // of texts that would be gone with the window
}

export interface CloseTabsRequest {
  readonly ids: readonly string[]
  readonly dirtyTitles: readonly string[]
  readonly editCount?: number
}
