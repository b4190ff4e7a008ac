// While the user works, the application keeps a copy of the tabs and staged edits on disk, so that a crash
// loses neither. This sends that copy: soon after a change, and at once when the page may be about to go.

import type { KetrelApi } from '../../shared/bridge/ketrel-api'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { engineCaps } from '../../shared/engines/engine-caps'
import {
  RECOVERY_JOURNAL_VERSION,
  type RecoveredEdit,
  type RecoveryJournal,
} from '../../shared/recovery/recovery-journal'
import type { PendingEdit } from '../edits/pending-edit'
import { serializeTabsIndexed } from '../store/persisted-tab-strip'
import type { Session, SessionStore } from '../store/session'
import { targetOf } from './pending-recoveries'

export const JOURNAL_MAX_SQL_CHARS = 2_000_000

const NO_TAB = Number.MAX_SAFE_INTEGER // the edit's tab is not in the strip
const WATCHED = [
  'tabs',
  'activeTabId',
  'pendingEditsByTab',
  'txnState',
  'commitInFlightIds',
  'tabsConnectionId',
] as const

let flush = async () => false
let suspend = () => {}

/** Writes the journal now. Whether it is on disk. */
export function flushRecoveryJournal(): Promise<boolean> {
  return flush()
}

/** Forgets the journal until the next connect: the user left on purpose. */
export function suspendRecoveryJournal(): void {
  suspend()
}

/** Gives back what ends it. */
export function installRecoveryJournal(
  store: SessionStore,
  recovery: Pick<KetrelApi['recovery'], 'save' | 'flush'>,
): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let lastSent = '' // without its time
  let lastSize = 0
  let lastConnectionId = connectedId(store.getState())
  let suspended = false

  function currentJournal(): RecoveryJournal | null {
    clearTimeout(timer)
    timer = undefined
    return suspended ? null : buildJournal(store.getState(), Date.now(), lastConnectionId)
  }

  function write(durable: boolean): void {
    const journal = currentJournal()
    if (!journal) return
    const text = fingerprint(journal)
    lastSize = text.length
    if (text === lastSent) return
    lastSent = text
    recovery.save(journal, durable)
  }

  const writeDurably = () => write(true)
  const writeWhenHidden = () => {
    if (document.visibilityState === 'hidden') write(true)
  }

  const unsubscribe = store.subscribe((session, previous) => {
    const connected = connectedId(session)
    if (connected !== undefined) {
      lastConnectionId = connected
      suspended = false
    }
    if (WATCHED.every((field) => session[field] === previous[field])) return
    // Not put off by further changes: who types without a pause must not lose it all.
    timer ??= setTimeout(() => write(false), delayFor(lastSize))
  })
  const moments = ['blur', 'pagehide', 'beforeunload'] as const
  for (const moment of moments) window.addEventListener(moment, writeDurably)
  document.addEventListener('visibilitychange', writeWhenHidden)

  flush = async () => {
    const journal = currentJournal()
    if (!journal) return false
    lastSent = fingerprint(journal)
    return recovery.flush(journal)
  }
  suspend = () => {
    clearTimeout(timer)
    timer = undefined
    suspended = true
    lastSent = ''
    recovery.save(null)
  }

  return () => {
    unsubscribe()
    clearTimeout(timer)
    for (const moment of moments) window.removeEventListener(moment, writeDurably)
    document.removeEventListener('visibilitychange', writeWhenHidden)
    flush = async () => false
    suspend = () => {}
  }
}

/** Null when there is nothing to keep: only SQL connections are journaled, and no data-file sessions. */
export function buildJournal(
  session: Session,
  now: number,
  lastConnectionId?: string,
): RecoveryJournal | null {
  const { activeConfig, savedConnections, tabsConnectionId, tabs, activeTabId } = session
  const connectionId = activeConfig?.id ?? lastConnectionId
  if (!connectionId || connectionId !== tabsConnectionId) return null
  const config = activeConfig ?? savedConnections.find(({ id }) => id === connectionId)
  if (connectionId.startsWith('duckdb-') || !engineCaps(config?.engine).sql) return null

  const { data, indexById } = serializeTabsIndexed(tabs, activeTabId, JOURNAL_MAX_SQL_CHARS)
  const tooLong = tabs
    .filter(({ kind, sql }) => kind === 'sql' && sql.length > JOURNAL_MAX_SQL_CHARS)
    .map(({ title }) => title.slice(0, 200))
    .slice(0, 50)
  const beingSaved = new Set(session.commitInFlightIds)
  return {
    v: RECOVERY_JOURNAL_VERSION,
    savedAt: now,
    connectionId,
    ...(config?.name && { connectionName: config.name }),
    txnActive: session.txnState !== 'none',
    ...(isTarget(config) && { target: targetOf(config) }),
    ...(tooLong.length > 0 && { omitted: { tabs: tooLong, edits: 0 } }),
    strip: { ...data, tabs: [...data.tabs] },
    edits: [...session.pendingEditsByTab].flatMap(([tabId, edits]) =>
      edits.map((edit) => ({
        ...toRecoveredEdit(edit, indexById.get(tabId) ?? NO_TAB),
        ...(beingSaved.has(edit.id) && { maybeCommitted: true }),
      })),
    ),
  }
}

export function toRecoveredEdit(edit: PendingEdit, tabIndex: number): RecoveredEdit {
  const { kind = 'update', schema, table, column, newValue, originalRow, values } = edit
  return {
    ...{ tabIndex, kind, schema, table, column, newValue },
    pkValues: asTexts(edit.pkValues),
    // The loaded row of a delete may hold values that the journal cannot; `originalRow` has its texts.
    oldValue: kind === 'delete' ? null : asText(edit.oldValue),
    ...(edit.oldType && { oldType: edit.oldType }),
    ...(edit.oldNoEquality && { oldNoEquality: true }),
    ...(originalRow && {
      originalRow: originalRow.map(({ column, value, type, noEquality }) => ({
        ...{ column, value },
        ...(type && { type }),
        ...(noEquality && { noEquality }),
      })),
    }),
    ...(values && { values: asTexts(values) }),
    ...(edit.maybeCommitted && { maybeCommitted: true }),
  }
}

/** A large journal takes long to build, so it is built less often. */
function delayFor(size: number): number {
  return 250 + Math.min(2_000, 100 * Math.floor(size / 100_000))
}

function connectedId({ connectionState, activeConfig }: Session): string | undefined {
  return connectionState === 'connected' ? activeConfig?.id : undefined
}

function fingerprint(journal: RecoveryJournal): string {
  return JSON.stringify({ ...journal, savedAt: 0 })
}

function isTarget(config: ConnectionConfig | undefined): config is ConnectionConfig {
  return !!config?.host && !!config.database
}

function asTexts(values: Readonly<Record<string, unknown>>): Record<string, string | null> {
  return Object.fromEntries(Object.entries(values).map(([name, value]) => [name, asText(value)]))
}

function asText(value: unknown): string | null {
  return value === null || value === undefined ? null : String(value)
}
