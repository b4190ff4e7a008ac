// The tabs of the window: opening, closing, ordering and activating them.

import { editsOf, withoutTabEdits } from '../edits/edits-by-tab'
import { watchHand } from '../../base/hand-rests'
import { ipc } from '../../base/ipc'
import { DEFAULT_SETTINGS } from '../session/default-settings'
import { isTabDirty } from '../tabs/is-tab-dirty'
import { loadTableTab } from '../tables/load-table-tab'
import { patchTabById } from '../tabs/patch-tab'
import { saveOf } from '../tabs/saves-of-tabs'
import { noteChange } from '../query/outdated-tables'
import { giveUpRequest, giveUpTable } from '../query/cancel-in-turn'
import type { Session, SessionGet, SliceOf } from '../session/session'
import { structureEditCount } from '../structure/structure-edits'
import { duplicateTitle, nextSqlTabTitle } from '../tabs/tab-titles'
import { useWorkbench } from '../use-workbench'
import {
  createEmptyTab,
  createTableTab,
  type TabPatch,
  type WorkbenchTab,
} from '../session/workbench-tab'
import type { TabsSlice } from '../session/tabs'

/**
 * The actions keep two rules on which the rest relies: at least one tab is open, and activeTabId
 * names an open tab. Whoever closes tabs or changes the active one has to keep both in a single
 * change, because subscribers run after each set.
 */
export const createTabsSlice: SliceOf<TabsSlice> = (set, get, store) => {
  const initialTab = createEmptyTab(DEFAULT_SETTINGS.defaultPageSize)
  const pageSize = () => get().settings.defaultPageSize

  /** A text that comes late opens `behind`, or it would take the keys that were meant for the tab in front. */
  function appendSqlTab(tab: WorkbenchTab, { behind = false } = {}): void {
    if (behind) return set(({ tabs }) => ({ tabs: [...tabs, tab] }))
    set(({ tabs }) => ({ tabs: [...tabs, tab], activeTabId: tab.id, canvasMode: 'database' }))
    useWorkbench.getState().showEditor()
  }

  // Calls make only when no open tab matches, so a second request brings the existing tab to the
  // front with its state intact.
  function activateOrAppend(isWanted: (tab: WorkbenchTab) => boolean, make: () => WorkbenchTab) {
    const open = get().tabs.find(isWanted)
    const tab = open ?? make()
    set(({ tabs }) => ({ tabs: open ? tabs : [...tabs, tab], activeTabId: tab.id }))
  }

  // Looks the tab up anew by its id, as it often runs later than it was asked for: a tab closed in
  // the meantime is not found, and nothing happens.
  function loadIfUnloaded(id: string): void {
    const { tabs, connectionState, schema, schemaLoading, ensureSchemaColumns } = get()
    const tab = tabs.find((candidate) => candidate.id === id)
    if (tab?.kind !== 'table' || connectionState !== 'connected') return
    // An error counts as loaded as well, so coming back to a table that failed does not run it
    // again from here.
    if (tab.queryResult || tab.queryError || tab.queryRunState === 'running') return
    if (!schema && schemaLoading) {
      // Waits for the schema: how rows are read and counted depends on the table's kind, size and key.
      const stop = store.subscribe((session) => {
        // Goes on as soon as the schema is there or its loading has ended without one. In the
        // second case the table is loaded without a schema rather than never.
        if (!session.schema && session.schemaLoading) return
        stop()
        queueMicrotask(() => loadIfUnloaded(id)) // once this change of the store is complete
      })
      return
    }
    if (tab.tableSchema) void ensureSchemaColumns(tab.tableSchema)
    loadTableTab(set, get, id)
  }

  // Waits until the current action is complete: opening a table loads it as well.
  const loadShownTab = (id: string) => queueMicrotask(() => loadIfUnloaded(id))

  // Adds the pending edits and the structure edits of a tab: three of the first and two of the
  // second give 5. Unsaved SQL text is not part of it; isTabDirty covers that.
  function editsIn(id: string): number {
    const { tabs, pendingEditsByTab } = get()
    const tab = tabs.find((candidate) => candidate.id === id)
    return editsOf(pendingEditsByTab, id).length + structureEditCount(tab?.structureEdits)
  }

  // Closes a tab that was asked to close during its save. If handRests says no, no question is
  // put: the tab closes only if it is not in front again and has no edits left, and otherwise
  // simply stays open.
  async function closeOnceSaved(id: string): Promise<void> {
    // Has to start before the wait, as it could not tell afterwards what happened during the save.
    const handRests = watchHand()
    await saveOf(id)
    if (handRests())
      get().requestCloseTabs([id]) // asks if something could not be saved
    else if (get().activeTabId !== id && editsIn(id) === 0) get().closeTabsNow([id])
  }

  // Sees each change of activeTabId, whichever action made it, so closing a tab also loads the
  // table that comes to the front without asking for it.
  store.subscribe(({ activeTabId, isLostScreenKept }, previous) => {
    const isBack = previous.isLostScreenKept && !isLostScreenKept
    if (isBack) noteChange(set, get, ({ queryError }) => queryError !== null) // it could not be read meanwhile
    if (activeTabId !== previous.activeTabId || isBack) loadShownTab(activeTabId)
  })

  return {
    tabs: [initialTab],
    activeTabId: initialTab.id,
    tabsConnectionId: null,
    lastStoredSql: null,
    tabsSetAside: new Map(),
    closeTabsRequest: null,

    addTab() {
      appendSqlTab(createEmptyTab(pageSize(), nextSqlTabTitle(get().tabs)))
    },

    // Unless clean is set, the text is not recorded as cleanSql, so the tab counts as unsaved and
    // closing it asks first. The returned id lets the caller reach the tab even when it opened
    // behind.
    openSqlInNewTab(sql, { title, clean, fileName, behind } = {}) {
      const tab: WorkbenchTab = {
        ...createEmptyTab(pageSize(), title ?? nextSqlTabTitle(get().tabs)),
        sql,
        cleanSql: clean ? sql : '',
        ...(fileName && { fileName }),
      }
      appendSqlTab(tab, { behind })
      return tab.id
    },

    openErDiagram({ schema = 'public', tables = [] }) {
      // Sorts a copy, so that the caller's order stays as it is. Both ['b', 'a'] and ['a', 'b']
      // give the key 'a,b' and therefore the same tab; the schema is the key only when no tables
      // are named.
      const erScopeKey = tables.length > 0 ? [...tables].sort().join(',') : schema
      const scope = tables.length > 0 ? `${tables.length} tables` : schema
      activateOrAppend(
        (tab) => tab.kind === 'er-diagram' && tab.erScopeKey === erScopeKey,
        () => ({
          ...createEmptyTab(pageSize(), `Diagram · ${scope}`),
          kind: 'er-diagram',
          erScope: { schema, tables },
          erScopeKey,
        }),
      )
    },

    openPgListen() {
      activateOrAppend(
        (tab) => tab.kind === 'pg-listen',
        () => ({ ...createEmptyTab(pageSize(), 'Notifications'), kind: 'pg-listen' }),
      )
    },

    closeTab: (id) => get().closeTabsNow([id]),

    // Closes without a question, whatever is unsaved, and drops the pending edits of the tabs. Ids
    // that are not open are ignored. Callers that must ask first go through requestCloseTabs.
    closeTabsNow(ids) {
      const { tabs, pendingEditsByTab } = get()
      const closing = tabs.filter((tab) => ids.includes(tab.id))
      if (closing.length === 0) return
      // Comes before the change of the store, while the tabs and their run states can still be
      // looked up there.
      stopRuns(get, closing)

      const remaining = tabs.filter((tab) => !closing.includes(tab))
      const pendingEdits = withoutTabEdits(
        pendingEditsByTab,
        closing.map(({ id }) => id),
      )
      // The last tab is replaced instead of leaving none. An open question is dropped with it,
      // since the tabs it was about are gone.
      if (remaining.length === 0) {
        const tab = createEmptyTab(pageSize())
        set({
          tabs: [tab],
          activeTabId: tab.id,
          closeTabsRequest: null,
          pendingEditsByTab: pendingEdits,
        })
        return
      }
      // activeWithout needs the list that still holds the closing tabs, to know where the active
      // one stood. Tabs and active id change together, so no subscriber sees an active id without
      // its tab.
      set({
        tabs: remaining,
        activeTabId: activeWithout(ids, get()),
        pendingEditsByTab: pendingEdits,
      })
    },

    // Sorts the tabs into those being saved, which close later by themselves, and the others. If
    // one of the others has unsaved work, all of them wait for the answer; otherwise they close at
    // once.
    requestCloseTabs(asked) {
      const saving = asked.filter((id) => saveOf(id) && editsIn(id) > 0)
      if (saving.length > 0) {
        // Passes over all the tabs asked for, not just those being saved, as the rest may close in
        // a moment.
        const active = activeWithout(asked, get())
        if (active !== get().activeTabId) get().setActiveTab(active)
        for (const id of saving) void closeOnceSaved(id)
      }
      // When every tab is being saved this is empty, and closeTabsNow then returns without a
      // change.
      const ids = asked.filter((id) => !saving.includes(id))
      const atRisk = get().tabs.filter(
        (tab) => ids.includes(tab.id) && (isTabDirty(tab) || editsIn(tab.id) > 0),
      )
      if (atRisk.length === 0) {
        get().closeTabsNow(ids)
        return
      }
      const editCount = atRisk.reduce((sum, { id }) => sum + editsIn(id), 0)
      const dirtyTitles = atRisk.map(({ title }) => title)
      // The request keeps the clean tabs in ids as well, so that confirming closes all that was
      // asked for. editCount is left out when only SQL text is unsaved.
      set({ closeTabsRequest: { ids, dirtyTitles, ...(editCount > 0 && { editCount }) } })
    },

    confirmCloseTabs() {
      const ids = get().closeTabsRequest?.ids ?? []
      // The request is cleared here because closeTabsNow clears it only when no tab remains. The
      // ids have to be read before that.
      set({ closeTabsRequest: null })
      get().closeTabsNow(ids)
    },

    cancelCloseTabs: () => set({ closeTabsRequest: null }),

    duplicateTab(id) {
      const { tabs } = get()
      const index = tabs.findIndex((tab) => tab.id === id)
      // For an unknown id the index is -1, which finds no tab, so there is no copy and nothing
      // changes.
      const copy = tabs[index] && copyOf(tabs[index], tabs)
      if (!copy) return
      set({ tabs: tabs.toSpliced(index + 1, 0, copy), activeTabId: copy.id })
      if (copy.kind === 'table') loadTableTab(set, get, copy.id)
    },

    renameTab(id, title) {
      const trimmed = title.trim()
      // A blank title leaves the old one. A renamed tab also stops being a preview.
      if (trimmed) patchTabById(set, id, { title: trimmed, preview: false })
    },

    renameActiveTab: (title) => get().renameTab(get().activeTabId, title),

    pinTab(id) {
      if (get().tabs.find((tab) => tab.id === id)?.preview)
        patchTabById(set, id, { preview: false })
    },

    // The index counts in the list without the moved tab: moving a to 1 in a, b, c gives b, a, c.
    // A negative index means the front, and one past the end means the end.
    moveTab(id, index) {
      set(({ tabs }) => {
        const tab = tabs.find((candidate) => candidate.id === id)
        if (!tab) return {}
        const others = tabs.filter((other) => other !== tab)
        return { tabs: others.toSpliced(Math.max(0, index), 0, tab) }
      })
    },

    // A caller can pass the text it actually saved. If the tab has changed since, cleanSql then
    // differs from its sql, and the newer words still count as unsaved.
    markTabClean(id, { title, fileName, sql } = {}) {
      const tab = get().tabs.find((candidate) => candidate.id === id)
      if (!tab) return
      const names: TabPatch = { ...(title && { title }), ...(fileName && { fileName }) }
      patchTabById(set, id, { cleanSql: sql ?? tab.sql, ...names })
    },

    setActiveTab(id) {
      if (!get().tabs.some((tab) => tab.id === id)) return
      set({ activeTabId: id })
      // Needed besides the subscription, which reacts only to a different id: choosing the tab
      // that is already in front can load it too.
      loadIfUnloaded(id)
    },

    loadShownTab,

    setTabViewMode: (viewMode) => patchTabById(set, get().activeTabId, { viewMode }),
  }
}

/** Returns the tab that is in front when these are closed. */
function activeWithout(ids: readonly string[], { tabs, activeTabId }: Session): string {
  const active = tabs.findIndex((tab) => tab.id === activeTabId)
  const isOpen = (tab: WorkbenchTab) => !ids.includes(tab.id)
  // Searches from the active tab to the right, then back to the left. With five tabs, 3 active and
  // 2, 3 and 4 closing, nothing is open from 3 on, so 1 is next. An active tab that stays open is
  // found first and remains in front.
  const next = tabs.slice(active).find(isOpen) ?? tabs.slice(0, active).findLast(isOpen)
  return next?.id ?? activeTabId
}

/**
 * Copies what the user set up, not results or pending edits: the copy starts from a new tab and
 * loads for itself. Kinds other than SQL and table give undefined, as does a table tab without its
 * schema or table name.
 */
function copyOf(source: WorkbenchTab, tabs: readonly WorkbenchTab[]): WorkbenchTab | undefined {
  const title = duplicateTitle(source.title, tabs)
  if (source.kind === 'sql') {
    return { ...createEmptyTab(source.pageSize, title), sql: source.sql }
  }
  if (source.kind !== 'table' || !source.tableSchema || !source.tableName) return undefined
  const { filters, tableSort, hiddenColumns, stickyColumns, columnWidths, viewMode, page } = source
  return {
    ...createTableTab(source.pageSize, source.tableSchema, source.tableName),
    title,
    filters,
    tableSort,
    hiddenColumns,
    stickyColumns,
    columnWidths,
    viewMode,
    page,
  }
}

// Stops what the closing tabs run. Nobody waits for the answers any more.
function stopRuns(get: SessionGet, closing: readonly WorkbenchTab[]): void {
  for (const { kind, id } of closing) if (kind === 'table') giveUpTable(get, id)
  const running = closing.filter((tab) => tab.kind === 'sql' && tab.queryRunState === 'running')
  for (const tab of running) {
    giveUpRequest(get, tab.id)
    // The tab is going away, so a failed cancel has nobody to tell; without the catch it would
    // surface as an unhandled rejection.
    if (tab.queryLifecycle.aux) ipc.query.cancelAux(tab.id).catch(() => {})
  }
}
