// The state that the OpenSearch screens share: the runs and results of their tabs, the history and the saved
// queries, and the one question or document that is open.

import { create } from 'zustand'
import type { OsHit } from '../../../shared/opensearch/records'
import { OS_HTTP_METHODS } from '../../../shared/opensearch/read-policy'
import { sameTarget } from '../../../shared/recovery/same-target'
import type { Session } from '../session/session'
import { patchTabById } from '../tabs/patch-tab'
import { useSession } from '../use-session'
import { newOsId } from './new-os-id'
import {
  HISTORY_KEY,
  readLibrary,
  readOsHistory,
  SAVED_KEY,
  withHistoryEntry,
  entryWithoutSecrets,
  writeLibrary,
  type OsHistoryEntry,
  type OsSavedQuery,
} from '../stored/os-library'
import {
  defaultConsoleState,
  defaultSearchState,
  defaultSqlState,
  type OsConsoleTabState,
  type OsSearchTabState,
  type OsSqlTabState,
} from './os-tab-state'

/** A write that waits for the user's answer. */
export interface OsConfirmRequest {
  readonly title: string
  readonly description: string
  readonly confirmLabel: string
  readonly destructive: boolean
  readonly typeToConfirm?: string | undefined
  readonly prod: boolean
  readonly resolve: (confirmed: boolean) => void
}

/** The document that the document dialog shows. */
export interface OsDocTarget {
  readonly index: string
  readonly hit: OsHit | null // null for a new one
  readonly onDone: () => void // after a change
}

type ByTab<State> = ReadonlyMap<string, State>

export interface OsStore {
  search: ByTab<OsSearchTabState>
  sql: ByTab<OsSqlTabState>
  console: ByTab<OsConsoleTabState>
  history: readonly OsHistoryEntry[] // the newest first, as are the saved ones
  saved: readonly OsSavedQuery[]
  confirm: OsConfirmRequest | null
  doc: OsDocTarget | null
  overviewRefreshMs: number // 0 for never

  patchSearch(tabId: string, patch: Partial<OsSearchTabState>): void
  patchSql(tabId: string, patch: Partial<OsSqlTabState>): void
  patchConsole(tabId: string, patch: Partial<OsConsoleTabState>): void
  dropTab(tabId: string): void
  addHistory(entry: Omit<OsHistoryEntry, 'id' | 'at'>): void
  clearHistory(): void
  saveQuery(query: Omit<OsSavedQuery, 'id' | 'savedAt'>): void
  deleteSaved(id: string): void
  setConfirm(request: OsConfirmRequest | null): void
  openDoc(target: OsDocTarget | null): void
  setOverviewRefreshMs(ms: number): void
}

// One record for every tab that nothing has happened in, so that reading it never looks like a change.
const untouched = {
  search: defaultSearchState(),
  sql: defaultSqlState(),
  console: defaultConsoleState(),
}

export const useOsStore = create<OsStore>()((set, get) => ({
  search: new Map(),
  sql: new Map(),
  console: new Map(),
  history: readOsHistory(),
  saved: readLibrary<OsSavedQuery>(SAVED_KEY),
  confirm: null,
  doc: null,
  overviewRefreshMs: 0,

  patchSearch: (tabId, patch) =>
    set(({ search }) => ({ search: patched(search, tabId, untouched.search, patch) })),
  patchSql: (tabId, patch) =>
    set(({ sql }) => ({ sql: patched(sql, tabId, untouched.sql, patch) })),
  patchConsole(tabId, patch) {
    set(({ console }) => ({ console: patched(console, tabId, untouched.console, patch) }))
    if (['method', 'path', 'body'].some((typed) => typed in patch)) keepRequest(tabId)
  },

  dropTab(tabId) {
    const { search, sql, console } = get()
    if (![search, sql, console].some((states) => states.has(tabId))) return
    set({
      search: without(search, tabId),
      sql: without(sql, tabId),
      console: without(console, tabId),
    })
  },

  addHistory(entry) {
    const history = withHistoryEntry(get().history, { ...entry, id: newOsId('h'), at: Date.now() })
    writeLibrary(HISTORY_KEY, history)
    set({ history })
  },

  clearHistory() {
    writeLibrary(HISTORY_KEY, [])
    set({ history: [] })
  },

  saveQuery(query) {
    const own = { name: query.name.trim(), id: newOsId('q'), savedAt: Date.now() }
    const entry = { ...entryWithoutSecrets(query), ...own }
    const saved = [entry, ...get().saved]
    writeLibrary(SAVED_KEY, saved)
    set({ saved })
  },

  deleteSaved(id) {
    const saved = get().saved.filter((query) => query.id !== id)
    writeLibrary(SAVED_KEY, saved)
    set({ saved })
  },

  setConfirm: (confirm) => set({ confirm }),
  openDoc: (doc) => set({ doc }),
  setOverviewRefreshMs: (overviewRefreshMs) => set({ overviewRefreshMs }),
}))

/** Keeps the request with its tab, which outlives the window. */
function keepRequest(tabId: string): void {
  const { method, path, body } = consoleTab(tabId)
  patchTabById(useSession.setState, tabId, { osRequest: { method, path, body } })
}

/** Restores what the tabs of an earlier window remember of their views. */
function takeUpTabs({ tabs }: Pick<Session, 'tabs'>): void {
  const { console, search } = useOsStore.getState()
  const searches = tabs.flatMap(({ id, osView }): [string, OsSearchTabState][] =>
    osView === 'dsl' && !search.has(id) ? [[id, { ...untouched.search, view: osView }]] : [],
  )
  if (searches.length > 0) useOsStore.setState({ search: new Map([...search, ...searches]) })
  const returned = tabs.flatMap(({ id, osRequest }): [string, OsConsoleTabState][] => {
    const method = OS_HTTP_METHODS.find((known) => known === osRequest?.method)
    return osRequest && method && !console.has(id)
      ? [[id, { ...untouched.console, ...osRequest, method }]]
      : []
  })
  if (returned.length > 0) useOsStore.setState({ console: new Map([...console, ...returned]) })
}

takeUpTabs(useSession.getState())
useSession.subscribe((session, { tabs }) => session.tabs === tabs || takeUpTabs(session))

let lastOpened = useSession.getState().activeConfig

// A question or a document of one cluster must not be answered on the next.
useSession.subscribe(({ activeConfig }, previous) => {
  if (activeConfig === previous.activeConfig) return
  const { confirm, doc } = useOsStore.getState()
  if (confirm || doc) useOsStore.setState({ confirm: null, doc: null })
  confirm?.resolve(false)
  if (!activeConfig) return
  // The tabs of a connection stay when its address is changed. What they found does not.
  if (lastOpened && !sameTarget(lastOpened, activeConfig)) dropResults()
  lastOpened = activeConfig
})

function dropResults(): void {
  const none = { running: false, requestId: null, error: null, response: null }
  const { console } = useOsStore.getState()
  useOsStore.setState({
    search: new Map(),
    sql: new Map(),
    console: new Map([...console].map(([id, typed]) => [id, { ...typed, ...none }])),
  })
  takeUpTabs(useSession.getState())
}

export function searchTab(tabId: string, { search } = useOsStore.getState()): OsSearchTabState {
  return search.get(tabId) ?? untouched.search
}

export function sqlTab(tabId: string, { sql } = useOsStore.getState()): OsSqlTabState {
  return sql.get(tabId) ?? untouched.sql
}

export function consoleTab(tabId: string, store = useOsStore.getState()): OsConsoleTabState {
  return store.console.get(tabId) ?? untouched.console
}

export function useSearchTab(tabId: string): OsSearchTabState {
  return useOsStore((store) => searchTab(tabId, store))
}

export function useSqlTab(tabId: string): OsSqlTabState {
  return useOsStore((store) => sqlTab(tabId, store))
}

export function useConsoleTab(tabId: string): OsConsoleTabState {
  return useOsStore((store) => consoleTab(tabId, store))
}

function patched<State>(
  states: ByTab<State>,
  tabId: string,
  start: State,
  patch: Partial<State>,
): ByTab<State> {
  return new Map(states).set(tabId, { ...(states.get(tabId) ?? start), ...patch })
}

function without<State>(states: ByTab<State>, tabId: string): ByTab<State> {
  const kept = new Map(states)
  return kept.delete(tabId) ? kept : states
}
