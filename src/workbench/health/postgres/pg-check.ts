// One read-only check of a PostgreSQL server: its query, and what its rows mean.

import { ipc } from '../../base/ipc'
import { isTrue, rowRecords, type CheckRow } from '../result/cell-values'
import { unavailableResult, type HealthCheckResult } from '../result/health-result'

export type PgTab = 'overview' | 'activity' | 'queries' | 'indexes' | 'maintenance'

export type PgTile =
  | 'Cache hit'
  | 'Connections'
  | 'Long sessions'
  | 'Replication'
  | 'Unused / duplicate indexes'
  | 'Missing indexes'
  | 'Dead tuples and vacuum'
  | 'Wraparound'
  | 'Autovacuum'
  | 'Bloat (estimate)'

export interface PgCheck {
  readonly id: string
  readonly title: string
  readonly tab: PgTab // that lists its findings
  readonly isFirst?: boolean // in its tab, although other checks run before it
  readonly tile?: PgTile // that sums it up
  readonly sql: string
  readonly params?: readonly unknown[]
  readonly timeoutMs?: number
  /** Whether it reads the sessions of others, which the server silently hides from a role without that right. */
  readonly readsSessions?: boolean
  readonly interpret: (rows: readonly CheckRow[]) => HealthCheckResult
}

export type ReadForCheck = typeof readForCheck

const CHECK_TIMEOUT_MS = 15_000
// The size of a table can't be read while another session has locked it whole, which may take hours. The list
// of sessions, which would show who holds the lock, has to wait for the check.
const LOCK_TIMEOUT_MS = 1_000

/** Reads on the side session, in a read-only transaction that ends after the given time. */
export async function readForCheck(
  sql: string,
  params: readonly unknown[] = [],
  timeoutMs = CHECK_TIMEOUT_MS,
): Promise<CheckRow[]> {
  const limits = { timeoutMs, lockTimeoutMs: LOCK_TIMEOUT_MS }
  const result = await ipc.query.sideband(sql, [...params], limits)
  if (result.truncated) throw new Error('The server sent more rows than can be judged at once.')
  return rowRecords(result)
}

/** Begins a run. The function runs one check; an error becomes its result, so that the others still run. */
export function beginChecks(
  read: ReadForCheck = readForCheck,
): (check: PgCheck) => Promise<HealthCheckResult> {
  let seesSessions: boolean | undefined // the same for all checks of a run
  return async ({ sql, params, timeoutMs, readsSessions, interpret }) => {
    try {
      if (readsSessions) {
        seesSessions ??= isTrue((await read(SEES_SESSIONS))[0]?.sees)
        if (!seesSessions) throw new Error(HIDDEN)
      }
      return interpret(await read(sql, params, timeoutMs))
    } catch (error) {
      return unavailableResult(error)
    }
  }
}

const SEES_SESSIONS = `SELECT pg_has_role('pg_read_all_stats', 'USAGE') AS sees`
const HIDDEN =
  'Permission denied: this role sees only its own sessions. Grant it pg_monitor or pg_read_all_stats.'
