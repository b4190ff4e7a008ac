// One read-only check of a PostgreSQL server: its query, and what its rows mean.

import { ipc } from '../../base/ipc'
import { isTrue, rowRecords, type CheckRow } from '../result/cell-values'
import { unavailableResult, type HealthCheckResult } from '../result/health-result'

export interface PgCheck {
  readonly id: string
  readonly title: string
  readonly sql: string
  readonly params?: readonly unknown[]
  readonly timeoutMs?: number
  /** The server hides the sessions of others from a role without the right, and says nothing of it. */
  readonly readsSessions?: boolean
  readonly interpret: (rows: readonly CheckRow[]) => HealthCheckResult
}

export type ReadForCheck = typeof readForCheck

export const CHECK_TIMEOUT_MS = 15_000
// Sizes can't be read of a table that somebody has locked whole, which may take hours. Meanwhile the live
// activity, which would show who it is, waits behind the check.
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

/** A check that fails says why, and holds up none of the others. */
export async function runCheck(
  { sql, params, timeoutMs, readsSessions, interpret }: PgCheck,
  read: ReadForCheck = readForCheck,
): Promise<HealthCheckResult> {
  try {
    if (readsSessions && !isTrue((await read(SEES_SESSIONS))[0]?.sees)) throw new Error(HIDDEN)
    return interpret(await read(sql, params, timeoutMs))
  } catch (error) {
    return unavailableResult(error)
  }
}

const SEES_SESSIONS = `SELECT pg_has_role('pg_read_all_stats', 'USAGE') AS sees`
const HIDDEN =
  'Permission denied: this role sees only its own sessions. Grant it pg_monitor or pg_read_all_stats.'
