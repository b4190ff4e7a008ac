// Each connection's tabs, kept in the page's storage, so that they are there again after a restart and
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
import type { Session, SessionStore } from '../session'
import type { WorkbenchTab } from './workbench-tab'

export const STORAGE_PREFIX = 'ketrel.tabs.v1.'
export const PERSIST_DEBOUNCE_MS = 600

/** Quitting the application closes the page without asking it first, so that only the second one comes. */
export const LAST_MOMENTS = ['beforeunload', 'pagehide'] as const

let flush = () => {}
let restoreRequest: string | undefined

/** Writes the tabs whenever they change, a moment later. Gives back what ends it. */
export function installTabPersistence(store: SessionStore): () => void {
  let pending: { owner: string; tabs: readonly WorkbenchTab[]; activeTabId: string } | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  function write(): void {
    clearTimeout(timer)
    if (!pending) return
    const { owner, tabs, activeTabId } = pending
    pending = undefined
    const tabStripStored = savePersistedTabs(owner, serializeTabs(tabs, activeTabId))
    if (store.getState().tabStripStored !== tabStripStored) store.setState({ tabStripStored })
  }

  const unsubscribe = store.subscribe((session, previous) => {
    const { tabs, activeTabId } = session
    const watched = ['tabs', 'activeTabId', 'tabsConnectionId', 'savedConnections'] as const
    if (watched.every((field) => session[field] === previous[field])) return
    const owner = stripOwner(session)
    if (owner === null) return
    if (pending && pending.owner !== owner) write()
    pending = { owner, tabs, activeTabId }
    clearTimeout(timer)
    timer = setTimeout(write, PERSIST_DEBOUNCE_MS)
  })
  flush = write
  for (const moment of LAST_MOMENTS) globalThis.addEventListener?.(moment, write)

  return () => {
    write()
    unsubscribe()
    for (const moment of LAST_MOMENTS) globalThis.removeEventListener?.(moment, write)
  }
}

/** Writes now what waits to be written. */
export function flushPersistedTabs(): void {
  flush()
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
  try {
    return parsePersistedTabs(JSON.parse(localStorage.getItem(storageKey(connectionId)) ?? 'null'))
  } catch {
    return undefined
  }
}

/** Whether the strip is stored now. */
export function savePersistedTabs(connectionId: string, strip: PersistedTabStrip): boolean {
  try {
    if (strip.tabs.length === 0) localStorage.removeItem(storageKey(connectionId))
    else localStorage.setItem(storageKey(connectionId), JSON.stringify(strip))
    return true
  } catch (error) {
    console.error('[ketrel] persist tabs failed', error)
    return false
  }
}

/** For a deleted connection, whose tabs would take up the little room there is for ever. */
export function forgetPersistedTabs(connectionId: string): void {
  flush()
  remember(storageKey(connectionId), null)
  remember(LAYOUT_PREFIX + connectionId, null)
}

/** How many SQL tabs hold text that would be gone if the window closed now. */
export function unrestorableDirtyTabs(session: Session): number {
  const setAside = [...session.tabsSetAside.values()]
  return setAside.reduce((sum, { unsavedCount }) => sum + unsavedCount, tabsAtRisk(session).length)
}

/** Of the other connections, the SQL tabs whose unsaved text is nowhere but in their stored strips. */
export function unsavedStoredTabs(session: Session): { connectionId: string; title: string }[] {
  const { tabsConnectionId, tabsSetAside, settings } = session
  return storedConnectionIds()
    .filter((id) => id !== tabsConnectionId && !tabsSetAside.has(id))
    .flatMap((connectionId) => {
      const strip = loadPersistedTabs(connectionId)
      const tabs = strip ? restoreTabs(strip, settings.defaultPageSize).tabs : []
      return tabs.filter(isTabDirty).map(({ title }) => ({ connectionId, title }))
    })
}

/** The open SQL tabs with unsaved text that the stored strip would not bring back. */
export function tabsAtRisk(session: Session): readonly WorkbenchTab[] {
  const { tabs, tabStripStored, settings } = session
  const comesBack = stripOwner(session) !== null && tabStripStored && settings.restoreWorkspace
  return tabs.filter((tab) => isTabDirty(tab) && !(comesBack && isPersistable(tab)))
}

/**
 * The SQL connection under whose id the tabs are stored; null when they belong to none that could be
 * opened again. They are its tabs after a disconnect too: what is typed then must not be lost by opening
 * another connection.
 */
export function stripOwner({ tabsConnectionId: id, savedConnections }: Session): string | null {
  if (id === null) return null
  const saved = savedConnections.find((connection) => connection.id === id)
  if (saved) return engineCaps(saved.engine).sql ? id : null
  // The same files, and the same profile of a workspace, get the same id every time.
  return id.startsWith(DATA_FILE_SESSION_PREFIX) || parseWorkspaceConnectionId(id) ? id : null
}

function storedConnectionIds(): string[] {
  try {
    const keys = Object.keys(localStorage).filter((key) => key.startsWith(STORAGE_PREFIX))
    return keys.map((key) => key.slice(STORAGE_PREFIX.length))
  } catch {
    return []
  }
}

function storageKey(connectionId: string): string {
  return STORAGE_PREFIX + connectionId
}
