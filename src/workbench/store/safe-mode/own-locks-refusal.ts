// Why work that goes on beside the user's session must wait: the server would hold it up for as long as our own
// transaction is open, and nobody would know what it waits for.

import { safeRunPending } from '../session/safe-run-state'
import type { Session } from '../session/session'
import { run } from '../../base/run-catalog-query'

/** Undefined when no transaction of ours is open. */
export function ownLocksRefusal({
  safeRun,
  txnState,
}: Pick<Session, 'safeRun' | 'txnState'>): string | undefined {
  if (safeRunPending(safeRun)) {
    return 'This would wait for your Safe Run, which locks what it has changed. Decide about that first.'
  }
  if (txnState === 'none') return undefined
  return 'This would wait for your open transaction, which locks what it has used. Commit or roll it back first.'
}

const HAS_CHANGED_TABLE = `SELECT EXISTS (SELECT 1 FROM pg_locks
  WHERE pid = pg_backend_pid() AND locktype = 'relation' AND mode = 'AccessExclusiveLock')`

/** The same for work that only reads tables, which only waits for one whose structure our transaction has changed. */
export async function ownLocksOnReadsRefusal(
  session: Pick<Session, 'safeRun' | 'txnState'>,
): Promise<string | undefined> {
  if (session.txnState !== 'active') return undefined
  const [row] = await run(HAS_CHANGED_TABLE)
  return row?.[0] === true ? ownLocksRefusal(session) : undefined
}
