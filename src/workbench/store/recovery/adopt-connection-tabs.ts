// Which tabs does the user see after connecting? Those of the connection: as they still stand, as a crash
// left them, or as they were stored. Tabs of another connection that storage could not bring back wait in
// the page until that connection is opened again.

import { engineCaps } from '../../../shared/engines/engine-caps'
import { notifyRecoveryRestored, takeRecoveryFor, snapshotTarget } from './pending-recoveries'
import { restoreEdits } from './restore-edits'
import { activeTab, patchedTab } from '../tabs/patch-tab'
import { parsePersistedTabs, restoreTabs } from '../tabs/persisted-tab-strip'
import type { Session, SessionGet, SessionSet } from '../session/session'
import {
  flushPersistedTabs,
  loadPersistedTabs,
  stripOwner,
  tabsAtRisk,
  tabsToSetAside,
  takeRestoreRequest,
} from '../tabs/tab-persistence'
import { rememberedColumns } from '../tables/table-column-state'
import { createEmptyTab, type WorkbenchTab } from '../session/workbench-tab'

export function adoptConnectionTabs(set: SessionSet, get: SessionGet): void {
  void flushPersistedTabs()
  const session = get()
  const { activeConfig, settings, connectionGen } = session
  if (!activeConfig) return
  const { id, engine } = activeConfig
  if (id === session.tabsConnectionId) {
    if (activeTab(session)?.kind === 'table') session.setActiveTab(session.activeTabId)
    return
  }

  const pageSize = settings.defaultPageSize
  const speaksSql = engineCaps(engine).sql
  const mayRestore = takeRestoreRequest(id) || settings.restoreWorkspace
  const journal = speaksSql ? takeRecoveryFor(id, snapshotTarget(activeConfig)) : undefined
  const { tabsSetAside, returning, staying } = setAside(session, id)
  const strip =
    parsePersistedTabs(journal?.strip) ?? (mayRestore ? loadPersistedTabs(id) : undefined)
  const restored = returning ?? (strip && restoreTabs(strip, pageSize))
  const edits = journal && restoreEdits(journal, restored?.tabs ?? [], connectionGen, pageSize)

  const brought = [...(restored?.tabs ?? []), ...(edits?.newTabs ?? [])]
  if (brought.length === 0 && (session.tabsConnectionId === null || isPristine(session.tabs))) {
    // These tabs belong to no other connection, so they stay. The first was made before the settings were read.
    const tabs = session.tabs.map((tab) => (tab.queryResult ? tab : { ...tab, pageSize }))
    set({ tabsConnectionId: id, tabs, tabsSetAside })
    return
  }

  const others = [...brought.map((tab) => withColumns(session, tab)), ...staying]
  const tabs = restored || staying.length > 0 ? others : [createEmptyTab(pageSize), ...others]
  const activeTabId = tabs.find((tab) => tab.id === restored?.activeTabId)?.id ?? tabs[0]?.id ?? ''
  set(({ pendingEditsByTab }) => ({
    tabs,
    activeTabId,
    tabsConnectionId: id,
    lastStoredSql: null,
    tabsSetAside,
    ...(edits && { pendingEditsByTab: new Map([...pendingEditsByTab, ...edits.byTab]) }),
  }))
  void flushPersistedTabs() // whether they are safe must be known before the window can close
  get().setActiveTab(activeTabId)
  if (journal && (restored || edits?.newTabs.length)) {
    const restoredEdits = [...(edits?.byTab.values() ?? [])].flat()
    notifyRecoveryRestored({ journal, tabs: tabs.length, edits: restoredEdits })
  }
}

/**
 * Sets aside the tabs of the connection that is left. Text in tabs that belong to no connection
 * goes along to the next one.
 */
function setAside(session: Session, nextId: string) {
  const owner = stripOwner(session)
  const kept = tabsToSetAside(session)
  const tabsSetAside = new Map(session.tabsSetAside)
  if (owner !== null && kept) tabsSetAside.set(owner, kept)
  const staying = owner === null ? tabsAtRisk(session) : []
  const { tabs, activeTabId, tabsConnectionId: leftId } = session
  // Little or nothing of the Redis and OpenSearch screens is stored, so their tabs wait in the page.
  if (leftId !== null && tabs.some(({ kind }) => /^(?:os|redis)-/.test(kind))) {
    const own = tabs.filter((tab) => !staying.includes(tab))
    tabsSetAside.set(leftId, { tabs: own, activeTabId, unsavedCount: 0 })
  }
  const returning = tabsSetAside.get(nextId)
  tabsSetAside.delete(nextId)
  return { tabsSetAside, returning, staying }
}

/**
 * Hides the same columns as before in a table tab that comes back. Otherwise it would soon store that none
 * are hidden, as the user's wish.
 */
function withColumns(session: Session, tab: WorkbenchTab): WorkbenchTab {
  const { tableSchema, tableName } = tab
  if (!tableSchema || !tableName) return tab
  return patchedTab(tab, rememberedColumns(session, tableSchema, tableName))
}

/** Whether there is nothing but a single empty editor, as when the window opens. */
function isPristine([tab, ...others]: readonly WorkbenchTab[]): boolean {
  return others.length === 0 && tab?.kind === 'sql' && !tab.sql.trim() && !tab.queryResult
}
