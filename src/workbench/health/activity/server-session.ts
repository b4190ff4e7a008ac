// A session of the server as the list of activity shows it.

import { isTrue, numberOf, numberOrNull, textOf, type CheckRow } from '../result/cell-values'

import { momentsOf, type SessionMoments } from './same-session'

/** Who holds a lock: the process of a session, or the name of a prepared transaction, which has no process. */
export type HolderId = number | string

export interface ServerSession {
  readonly pid: number
  readonly state: string | null // null when this role may not see it
  readonly user: string | null
  readonly database: string | null
  readonly application: string
  readonly address: string // empty over a local socket
  readonly waitsFor: string // "Lock:transactionid"; empty when it waits for nothing
  readonly query: string
  readonly durationMs: number | null // of the query that runs now
  readonly stateMs: number | null // since it began, or since the session fell idle
  readonly moments: SessionMoments
  readonly isCurrent: boolean // the one that reads this list
  readonly blockedBy: readonly HolderId[]
  readonly prepared: readonly PreparedTransaction[] // those among `blockedBy`
  readonly canSeeAll: boolean
}

export interface PreparedTransaction {
  readonly gid: string
  readonly owner: string
  readonly database: string
  readonly ageMs: number
}

// The worker opens its own sessions under these names.
const OWN_APPLICATIONS = ['ketrel', 'ketrel-aux']

export function isOwnSession({ isCurrent, application }: ServerSession): boolean {
  return isCurrent || OWN_APPLICATIONS.includes(application.toLowerCase())
}

export function readSession(row: CheckRow): ServerSession {
  const prepared = readPrepared(row.prepared)
  const pids = textOf(row.blocked_by).split(',').filter(Boolean).map(Number)
  const named = prepared.map(({ gid }) => gid)
  const withoutProcess = pids.includes(0) && named.length === 0 ? [UNNAMED] : named
  return {
    pid: numberOf(row.pid),
    state: textOrNull(row.state),
    user: textOrNull(row.user),
    database: textOrNull(row.database),
    application: textOf(row.application_name),
    address: textOf(row.client_addr),
    waitsFor: [row.wait_event_type, row.wait_event].filter(Boolean).map(String).join(':'),
    query: textOf(row.query) + (isTrue(row.is_cut) ? CUT : ''),
    durationMs: numberOrNull(row.duration_ms),
    stateMs: numberOrNull(row.state_ms),
    moments: momentsOf(row),
    isCurrent: isTrue(row.is_current),
    blockedBy: [...withoutProcess, ...new Set(pids.filter((pid) => pid > 0))],
    prepared,
    canSeeAll: isTrue(row.can_see_all),
  }
}

// Marks a query of which the server kept only the beginning. Opened in a tab, it must not run, since an
// UPDATE may have lost its WHERE. The line break makes it invalid even when the cut went through a comment.
const CUT = '\n…'

/** Stands for a prepared transaction that ended before the server could look up its name. */
const UNNAMED = 'a prepared transaction'

function readPrepared(value: unknown): readonly PreparedTransaction[] {
  return typeof value === 'string' ? (JSON.parse(value) as PreparedTransaction[]) : []
}

function textOrNull(value: unknown): string | null {
  return value === null || value === undefined ? null : textOf(value)
}
