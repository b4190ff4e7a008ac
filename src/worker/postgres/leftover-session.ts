// Ends the sessions that a broken connection left at the server. Their statements would go on, and their
// transactions keep locks for which the user's own next change would wait. The next connect does it.

import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { requestCancel } from './dial'
import type { PostgresSession } from './session'

const END_CHECKS = 20
const END_CHECK_MS = 50

export class LeftoverSessions {
  #left: {
    readonly of: ConnectionConfig
    readonly session: PostgresSession
    readonly isCommitting: boolean
  }[] = []

  /** To be called before the session is given up. */
  note(of: ConnectionConfig, session: PostgresSession): void {
    const { isCommitting, isPooled } = session
    if (isCommitting && isPooled) return // a cancel would meet the commit that the user wants
    if (session.isBusy || session.isInTransaction) this.#left.push({ of, session, isCommitting })
  }

  /** Never fails: the server may have noticed by itself, or forbid it. */
  async end(config: ConnectionConfig, on: PostgresSession, cancelTimeoutMs: number): Promise<void> {
    const left = this.#left.filter(({ of }) => isSameLogin(of, config))
    this.#left = []
    const ends = left.map(({ session, isCommitting }) =>
      session.isPooled || !session.backend
        ? requestCancel(config, session.dialed, cancelTimeoutMs)
        : endBackend(on, session.backend, isCommitting),
    )
    await Promise.allSettled(ends)
  }
}

function isSameLogin(one: ConnectionConfig, other: ConnectionConfig): boolean {
  // Behind a tunnel, host and port are new each time.
  return one.id === other.id && one.user === other.user && one.database === other.database
}

/**
 * Ends a server process. Its start time is compared as well, since another session may have the same number
 * by now. A commit that has arrived is left to finish; if it has not, the transaction is idle and is ended.
 */
async function endBackend(
  on: PostgresSession,
  { pid, startedAt }: NonNullable<PostgresSession['backend']>,
  isCommitting: boolean,
): Promise<void> {
  for (let check = 0; check < END_CHECKS; check++) {
    const { rows } = await on.ask(
      `SELECT pg_terminate_backend(pid) FROM pg_stat_activity
       WHERE pid = $1 AND ${STARTED_AT} = $2 AND (state <> 'active' OR NOT $3::boolean)`,
      [pid, startedAt, isCommitting],
    )
    if (rows[0]?.[0] !== true) return
    await new Promise((resolve) => setTimeout(resolve, END_CHECK_MS))
  }
}

/** An expression over `pg_stat_activity` that reads the same whatever a session's settings are. */
export const STARTED_AT = `extract(epoch FROM backend_start)::text`
