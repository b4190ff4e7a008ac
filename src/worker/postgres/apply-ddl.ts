// Changes the structure of a database: all of its statements or none. Indexes that are built without locking
// their table refuse to run in a transaction, so each of them runs alone afterwards.
// A change that waits for its table lets everybody else wait behind it, readers too. So it gives up after a while.

import type { DdlApplyRequest, DdlApplyResult } from '../../shared/jobs/ddl'
import { ConnectionLostError } from '../../shared/errors/connection-lost'
import { messageWithDetail, serverErrorText } from '../message-with-detail'
import { CANCELLED_BY_USER, TRANSACTION_ABORTED } from '../statement-refusals'
import { AtomicChange } from './atomic-change'
import type { PostgresSession } from './session'
import { hasWaitedInVain, whoUses } from './table-in-use'
import { watchUnfinishedIndex } from './unfinished-index'

export const TRANSACTION_OPEN =
  'A transaction is open on this connection. Commit or roll it back first, then run this again.'

type Statements = Pick<DdlApplyRequest, 'transactional' | 'concurrent'>

export async function applyDdl(
  session: PostgresSession,
  { transactional, concurrent }: Statements,
): Promise<DdlApplyResult> {
  const stopped = (executed: number, index: number, message: string, statement = '') => ({
    executed,
    error: { message, statement, index },
  })
  if (session.txnState === 'error') return stopped(0, 0, TRANSACTION_ABORTED)
  if (session.txnState === 'active' && concurrent.length > 0) {
    const message = `CONCURRENTLY cannot run inside a transaction block. ${TRANSACTION_OPEN}`
    return stopped(0, transactional.length, message, concurrent[0])
  }

  if (transactional.length > 0) {
    const isNested = session.txnState === 'active'
    let change: AtomicChange | undefined
    let index = 0
    let transactionId: string | undefined
    try {
      change = await AtomicChange.begin(session, 'ketrel_structure')
      const { rows } = await session.ask(LIMIT_WAIT)
      for (; index < transactional.length; index++)
        await runUnlessCancelled(session, transactional[index]!)
      if (!isNested) transactionId = await transactionIdOf(session)
      await change.keep()
      // In the user's own transaction the limit would outlive the savepoint.
      if (isNested) await session.ask(RESTORE_WAIT, [rows[0]?.[0]])
    } catch (error) {
      // The lost connection has ended the user's transaction too, which has to be reported first.
      if (isNested && error instanceof ConnectionLostError) throw error
      await change?.undoQuietly()
      const inUse = hasWaitedInVain(error) && (await whoUses(session, transactional[index] ?? ''))
      const what = inUse || serverErrorText(error)
      if (!change?.mayBeCommitted) {
        return stopped(0, index, `${what}. Nothing was changed.`, transactional[index])
      }
      const advice = 'This was during the commit, so check whether the change was made.'
      const { executed, error: failure } = stopped(0, index, `${what}. ${advice}`)
      const asked = { mayBeCommitted: true, ...(transactionId && { transactionId }) } as const
      return { executed, error: { ...failure, ...asked } }
    }
  }

  for (const [at, statement] of concurrent.entries()) {
    const index = transactional.length + at
    const unfinishedIndex = await watchUnfinishedIndex(session, statement)
    try {
      await runUnlessCancelled(session, statement)
    } catch (error) {
      const leftBehind = await unfinishedIndex()
      const message = leftBehind
        ? `${serverErrorText(error)}. ${leftBehind}`
        : messageWithDetail(error)
      return stopped(index, index, message, statement)
    }
  }
  return { executed: transactional.length + concurrent.length }
}

const LIMIT_WAIT = `SELECT current_setting('lock_timeout'), set_config('lock_timeout', '5s', true)`
const RESTORE_WAIT = `SELECT set_config('lock_timeout', $1, true)`

/** A cancel may have come between two statements, where it stops none. */
async function runUnlessCancelled(session: PostgresSession, statement: string): Promise<void> {
  if (session.isCancelled) throw new Error(CANCELLED_BY_USER)
  await session.run(statement)
}

/**
 * Returns the transaction's id, by which one can ask later whether the commit took place; undefined on very
 * old servers.
 */
async function transactionIdOf(session: PostgresSession): Promise<string | undefined> {
  if (!session.tellsWrites) return undefined
  const { rows } = await session.ask('SELECT txid_current_if_assigned()::text')
  return (rows[0]?.[0] as string | null) ?? undefined
}
