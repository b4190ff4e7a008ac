// Each connection's tabs, stored whenever they change, so that they are there again after a restart and
// after a look at another connection.

import { DATA_FILE_SESSION_PREFIX } from '../../../shared/data-files/is-data-file-session'
import { engineCaps } from '../../../shared/engines/engine-caps'
import { parseWorkspaceConnectionId } from '../../../shared/workspace/workspace-connection-id'
import { LAYOUT_PREFIX } from './stored-layout'
import { isTabDirty } from './is-tab-dirty'
import { remember } from '../../base/page-storage'
import {
  isPersistable,
  parsePersistedTabs,
  restoreTabs,
  serializeTabs,
  type PersistedTabStrip,
} from './persisted-tab-strip'
import type { Session, SessionStore } from '../session/session'
import { lastStripOnDisk, readStrip, storedConnectionIds, writeStrip } from './stored-strips'
import type { TabsSetAside } from '../session/tabs'
import type { WorkbenchTab } from '../session/workbench-tab'

export const PERSIST_DEBOUNCE_MS = 600

/**
 * The events just before the page closes. Quitting the application does not ask the page first, and
 * sends only the second one.
 */
export const LAST_MOMENTS = ['beforeunload', 'pagehide'] as const

let flush = async () => {}
let restoreRequest: string | undefined

interface StripWrite {
  readonly owner: string
  readonly tabs: readonly WorkbenchTab[]
  readonly activeTabId: string
}

/** Writes the tabs a moment after each change. Returns a function that stops this. */
export function installTabPersistence(store: SessionStore): () => void {
  let pending: StripWrite | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let settled: Promise<unknown> = Promise.resolve()
  const newest = new Map<string, StripWrite>()

  function write(): void {
    clearTimeout(timer)
    if (!pending) return
    const written = pending
    pending = undefined
    newest.set(written.owner, written)
    settled = Promise.all([settled, noteOutcome(written)])
  }

  async function noteOutcome(written: StripWrite): Promise<void> {
    const { owner, tabs, activeTabId } = written
    const isStored = await savePersistedTabs(owner, serializeTabs(tabs, activeTabId))
    if (newest.get(owner) !== written) return
    const session = store.getState()
    if (isWithoutSql(session, owner)) return // its SQL was typed for another connection
    const lastStoredSql = isStored ? null : sqlOnDisk(owner)
    if (stripOwner(session) === owner) {
      if (session.lastStoredSql !== lastStoredSql) store.setState({ lastStoredSql })
      return
    }
    // The user has gone on to another connection meanwhile.
    const asLeft = { ...session, tabs, activeTabId, tabsConnectionId: owner, lastStoredSql }
    const kept = tabsToSetAside(asLeft)
    if (!kept) return
    store.setState({ tabsSetAside: new Map([...session.tabsSetAside, [owner, kept]]) })
  }

  const unsubscribe = store.subscribe((session, previous) => {
    const { activeTabId, tabsConnectionId } = session
    const watched = ['tabs', 'activeTabId', 'tabsConnectionId', 'savedConnections'] as const
    if (watched.every((field) => session[field] === previous[field])) return
    const hasNoSql = isWithoutSql(session, tabsConnectionId)
    const owner = hasNoSql ? tabsConnectionId : stripOwner(session)
    if (owner === null) return
    const tabs = hasNoSql ? session.tabs.map(withoutSql) : session.tabs
    if (pending && pending.owner !== owner) write()
    pending = { owner, tabs, activeTabId }
    clearTimeout(timer)
    timer = setTimeout(write, PERSIST_DEBOUNCE_MS)
  })
  flush = async () => {
    write()
    await settled
  }
  for (const moment of LAST_MOMENTS) globalThis.addEventListener?.(moment, write)

  return () => {
    write()
    unsubscribe()
    for (const moment of LAST_MOMENTS) globalThis.removeEventListener?.(moment, write)
  }
}

/** Writes now what waits to be written. Resolves when it is known whether that is stored. */
export function flushPersistedTabs(): Promise<void> {
  return flush()
}

/** The next time this connection opens, its tabs come back whatever `restoreWorkspace` says. */
export function restoreTabsOnceFor(connectionId: string): void {
  restoreRequest = connectionId
}

export function takeRestoreRequest(connectionId: string): boolean {
  const requested = restoreRequest === connectionId
  if (requested) restoreRequest = undefined
  return requested
}

/** Undefined when nothing readable is stored. */
export function loadPersistedTabs(connectionId: string): PersistedTabStrip | undefined {
  return readDocument(readStrip(connectionId))
}

/** Stores the tabs. Resolves to whether a restart will find them. */
export function savePersistedTabs(
  connectionId: string,
  strip: PersistedTabStrip,
): Promise<boolean> {
  return writeStrip(connectionId, strip.tabs.length === 0 ? null : JSON.stringify(strip))
}

/** Removes the stored tabs of a deleted connection, which would take up the little room there is for ever. */
export function forgetPersistedTabs(connectionId: string): void {
  void flush()
  void writeStrip(connectionId, null)
  remember(LAYOUT_PREFIX + connectionId, null)
}

/** How many SQL tabs hold text that would be gone if the window closed now. */
export function unrestorableDirtyTabs(session: Session): number {
  const setAside = [...session.tabsSetAside.values()]
  return setAside.reduce((sum, { unsavedCount }) => sum + unsavedCount, tabsAtRisk(session).length)
}

const MOST_NAMED = 3

/** The names of the first of them, those of the open connection before others. */
export function namesOfUnrestorable(session: Session): string[] {
  const elsewhere = [...session.tabsSetAside.values()].flatMap(({ tabs, unsavedCount }) =>
    unsavedCount > 0 ? tabs.filter((tab) => tab.kind === 'sql' && isTabDirty(tab)) : [],
  )
  return [...tabsAtRisk(session), ...elsewhere].slice(0, MOST_NAMED).map(({ title }) => title)
}

/** The SQL tabs of other connections whose unsaved text only their stored strips bring back after a restart. */
export function unsavedStoredTabs(session: Session): { connectionId: string; title: string }[] {
  const { tabsConnectionId, tabsSetAside, settings } = session
  return storedConnectionIds()
    .filter((id) => id !== tabsConnectionId && !tabsSetAside.get(id)?.unsavedCount)
    .flatMap((connectionId) => {
      const strip = loadPersistedTabs(connectionId)
      const tabs = strip ? restoreTabs(strip, settings.defaultPageSize).tabs : []
      return tabs.filter(isTabDirty).map(({ title }) => ({ connectionId, title }))
    })
}

/** The open SQL tabs with unsaved text that a restart would not bring back. */
export function tabsAtRisk(session: Session): readonly WorkbenchTab[] {
  const { tabs, lastStoredSql, settings } = session
  const comesBack = stripOwner(session) !== null && settings.restoreWorkspace
  const isStored = (tab: WorkbenchTab) =>
    lastStoredSql === null ? isPersistable(tab) : lastStoredSql.has(tab.sql)
  return tabs.filter((tab) => isTabDirty(tab) && !(comesBack && isStored(tab)))
}

/** The tabs of a connection that is left; undefined when storage brings back all of them. */
export function tabsToSetAside(session: Session): TabsSetAside | undefined {
  const { tabs, activeTabId, lastStoredSql, settings } = session
  const atRisk = tabsAtRisk(session)
  // Neither staged changes of a structure nor the warning that a write may have been applied are stored.
  const unstored = tabs.filter(
    ({ structureEdits, queryLifecycle }) => structureEdits || queryLifecycle.phase === 'unknown',
  )
  if (atRisk.length + unstored.length === 0 && lastStoredSql === null) return undefined
  // Keeps the whole strip, so that it returns in its order and with its panes.
  const kept = settings.restoreWorkspace ? tabs : [...new Set([...atRisk, ...unstored])]
  return kept.length > 0 ? { tabs: kept, activeTabId, unsavedCount: atRisk.length } : undefined
}

/**
 * The SQL connection under whose id the tabs are stored; null when they belong to none that could be
 * opened again. They are its tabs after a disconnect too: what is typed then must not be lost by opening
 * another connection.
 */
export function stripOwner({
  tabsConnectionId: id,
  savedConnections,
}: Pick<Session, 'tabsConnectionId' | 'savedConnections'>): string | null {
  if (id === null) return null
  const saved = savedConnections.find((connection) => connection.id === id)
  if (saved) return engineCaps(saved.engine).sql ? id : null
  // The same files, and the same profile of a workspace, get the same id every time.
  return id.startsWith(DATA_FILE_SESSION_PREFIX) || parseWorkspaceConnectionId(id) ? id : null
}

function isWithoutSql({ savedConnections }: Session, connectionId: string | null): boolean {
  const saved = savedConnections.find(({ id }) => id === connectionId)
  return saved !== undefined && !engineCaps(saved.engine).sql
}

/**
 * The tab without its SQL. Redis and OpenSearch show their overview there, and the SQL was
 * typed before they were opened.
 */
function withoutSql(tab: WorkbenchTab): WorkbenchTab {
  return tab.kind === 'sql' ? { ...tab, sql: '' } : tab
}

function sqlOnDisk(connectionId: string): ReadonlySet<string> {
  const strip = readDocument(lastStripOnDisk(connectionId))
  return new Set(strip?.tabs.flatMap((tab) => (tab.kind === 'sql' ? tab.sql : [])))
}

function readDocument(text: string | null): PersistedTabStrip | undefined {
  try {
    return parsePersistedTabs(JSON.parse(text ?? 'null'))
  } catch {
    return undefined
  }
}
