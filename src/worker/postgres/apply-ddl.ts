// Changes the structure of a database: all of its statements or none. Indexes that are built without locking
// their table refuse to run in a transaction, so each of them runs alone afterwards.

import type { DdlApplyRequest, DdlApplyResult } from '../../shared/jobs/ddl'
import { messageWithDetail, serverErrorText } from '../message-with-detail'
import { TRANSACTION_ABORTED } from '../statement-refusals'
import { AtomicChange } from './atomic-change'
import type { PostgresSession } from './session'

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
    const change = await AtomicChange.begin(session, 'ketrel_structure')
    let index = 0
    try {
      for (; index < transactional.length; index++) await session.run(transactional[index]!)
      await change.keep()
    } catch (error) {
      await change.undoQuietly()
      const outcome = change.mayBeCommitted
        ? 'This was during the commit, so check whether the change was made'
        : 'Nothing was changed'
      return stopped(0, index, `${serverErrorText(error)}. ${outcome}.`, transactional[index])
    }
  }

  for (const [at, statement] of concurrent.entries()) {
    const index = transactional.length + at
    try {
      await session.run(statement)
    } catch (error) {
      return stopped(index, index, messageWithDetail(error), statement)
    }
  }
  return { executed: transactional.length + concurrent.length }
}
