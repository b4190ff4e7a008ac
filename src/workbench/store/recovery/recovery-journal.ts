// While the user works, the application keeps a copy of the tabs and staged edits on disk, so that a crash
// loses neither. This sends that copy: soon after a change, and at once when the page may be about to go.

import type { KetrelApi } from '../../../shared/bridge/ketrel-api'
import { engineCaps } from '../../../shared/engines/engine-caps'
import {
  RECOVERY_JOURNAL_VERSION,
  type RecoveredEdit,
  type RecoveryJournal,
} from '../../../shared/recovery/recovery-journal'
import { withTunnel } from '../../../shared/recovery/same-target'
import type { OpenedConnection } from '../session/connection'
import { isNewRow, type ChangedCell, type PendingEdit } from '../session/pending-edit'
import { serializeTabsIndexed } from '../tabs/persisted-tab-strip'
import type { Session, SessionStore } from '../session/session'
import { snapshotTarget } from './pending-recoveries'

export const JOURNAL_MAX_SQL_CHARS = 2_000_000

const MAX_COMPARED_CHARS = 1_000 // the shorter values of a row tell well enough whether it is still the same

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

/** Writes the journal now. Resolves to whether it is on disk. */
export function flushRecoveryJournal(): Promise<boolean> {
  return flush()
}

/** Forgets the journal until the next connect: the user left on purpose. */
export function suspendRecoveryJournal(): void {
  suspend()
}

/** Begins to keep the journal. Returns a function that stops it. */
export function installRecoveryJournal(
  store: SessionStore,
  recovery: Pick<KetrelApi['recovery'], 'save' | 'flush'>,
): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let lastSent = '' // without its time
  let lastSize = 0
  let lastConnectionId = connectedId(store.getState())
  let suspended = false

  function currentJournal(): string | null {
    clearTimeout(timer)
    timer = undefined
    return suspended ? null : journalText(store.getState(), lastConnectionId)
  }

  function write(durable: boolean): void {
    const text = currentJournal()
    if (!text) return
    lastSize = text.length
    if (text === lastSent) return
    lastSent = text
    recovery.save(withTime(text), durable)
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
    // Further changes do not put off the write, or somebody who types without a pause could lose it all.
    timer ??= setTimeout(() => write(false), delayFor(lastSize))
  })
  const moments = ['blur', 'pagehide', 'beforeunload'] as const
  for (const moment of moments) window.addEventListener(moment, writeDurably)
  document.addEventListener('visibilitychange', writeWhenHidden)

  flush = async () => {
    const text = currentJournal()
    if (!text) return false
    lastSent = text
    return recovery.flush(withTime(text))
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

/**
 * The journal as JSON, without its time. It is also sent as text, since packing thousands of records would stall the
 * page. Null when there is nothing to keep: only SQL connections are journaled, and no data-file sessions.
 */
function journalText(session: Session, lastConnectionId?: string): string | null {
  const { activeConfig, savedConnections, tabsConnectionId, tabs, activeTabId } = session
  const connectionId = activeConfig?.id ?? lastConnectionId
  if (!connectionId || connectionId !== tabsConnectionId) return null
  const saved = savedConnections.find(({ id }) => id === connectionId)
  const config = activeConfig ?? (saved && withTunnel(saved, session.settings))
  if (connectionId.startsWith('duckdb-') || !engineCaps(config?.engine).sql) return null

  const { data, indexById } = serializeTabsIndexed(tabs, activeTabId, JOURNAL_MAX_SQL_CHARS)
  const tooLong = tabs
    .filter(({ kind, sql }) => kind === 'sql' && sql.length > JOURNAL_MAX_SQL_CHARS)
    .map(({ title }) => title.slice(0, 200))
    .slice(0, 50)
  const beingSaved = new Set(session.commitInFlightIds)
  const head: Omit<RecoveryJournal, 'savedAt' | 'edits'> = {
    v: RECOVERY_JOURNAL_VERSION,
    connectionId,
    ...(config?.name && { connectionName: config.name }),
    txnActive: session.txnState !== 'none',
    ...(isTarget(config) && { target: snapshotTarget(config) }),
    ...(tooLong.length > 0 && { omitted: { tabs: tooLong, edits: 0 } }),
    strip: { ...data, tabs: [...data.tabs] },
  }
  const edits = [...session.pendingEditsByTab].flatMap(([tabId, edits]) => {
    const tabIndex = indexById.get(tabId) ?? NO_TAB
    const lastRows = new Map<string, ChangedCell['originalRow']>()
    return edits.map((edit) => {
      let isRowWritten = false
      if (!isNewRow(edit)) {
        const { rowKey, originalRow } = edit
        isRowWritten = edit.kind === 'update' && lastRows.get(rowKey) === originalRow
        lastRows.set(rowKey, originalRow)
      }
      const sent = beingSaved.has(edit.id) ? { ...edit, maybeCommitted: true as const } : edit
      return editText(sent, { tabIndex, isRowWritten })
    })
  })
  return `${JSON.stringify(head).slice(0, -1)},"edits":[${edits.join()}]}`
}

// An edit never changes, and most of them were in the last journal.
const editTexts = new WeakMap<PendingEdit, EditPlace & { text: string }>()

interface EditPlace {
  readonly tabIndex: number
  readonly isRowWritten: boolean // with an edit before it, of the same row as it was loaded
}

function editText(edit: PendingEdit, place: EditPlace): string {
  const known = editTexts.get(edit)
  const { tabIndex, isRowWritten } = place
  if (known?.tabIndex === tabIndex && known.isRowWritten === isRowWritten) return known.text
  const text = JSON.stringify(toRecoveredEdit(edit, place))
  editTexts.set(edit, { tabIndex, isRowWritten, text })
  return text
}

/**
 * The files hold one flat record for all kinds of edits, with empty values for what a kind does not have.
 * Written out, because there may be thousands and spreading is slow.
 */
function toRecoveredEdit(edit: PendingEdit, { tabIndex, isRowWritten }: EditPlace): RecoveredEdit {
  const recovered: RecoveredEdit = {
    tabIndex,
    kind: edit.kind,
    schema: edit.schema,
    table: edit.table,
    pkValues: {},
    column: '',
    oldValue: null,
    newValue: null,
  }
  if (edit.maybeCommitted) recovered.maybeCommitted = true
  if (edit.kind === 'insert') {
    recovered.values = edit.values
    if (edit.copied) recovered.copied = edit.copied
    return recovered
  }
  recovered.pkValues = edit.pkValues
  if (edit.kind === 'delete') {
    recovered.originalRow = [...edit.originalRow]
    return recovered
  }
  if (edit.originalRow && !isRowWritten) {
    recovered.originalRow = edit.originalRow.filter(
      ({ value }) => value === null || value.length <= MAX_COMPARED_CHARS,
    )
  }
  recovered.column = edit.column
  recovered.oldValue = edit.oldValue
  recovered.newValue = edit.newValue
  if (edit.oldType) recovered.oldType = edit.oldType
  if (edit.oldNoEquality) recovered.oldNoEquality = true
  return recovered
}

/** A large journal takes long to build, so it is built less often. */
function delayFor(size: number): number {
  return 250 + Math.min(2_000, 100 * Math.floor(size / 100_000))
}

function connectedId({ connectionState, activeConfig }: Session): string | undefined {
  return connectionState === 'connected' ? activeConfig?.id : undefined
}

function withTime(text: string): string {
  return `{"savedAt":${Date.now()},${text.slice(1)}`
}

function isTarget(config: OpenedConnection | undefined): config is OpenedConnection {
  return !!config?.host && !!config.database
}
