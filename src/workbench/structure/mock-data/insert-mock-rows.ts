// Puts made-up rows into a table: all of them or none. In a transaction that the user has open they stay
// pending like everything else in it.

import { errorText } from '../../../shared/errors/error-text'
import type { TxnState } from '../../../shared/history/txn-state'
import { ipc } from '../../base/ipc'
import { sendForTab } from '../../store/query/primary-requests'
import { useSession } from '../../store/use-session'
import type { InsertBatch } from './mock-inserts'

export type MockRun =
  | { readonly state: 'done' }
  | { readonly state: 'declined' } // the user thought better of it
  | { readonly state: 'failed'; readonly message: string }

export async function insertMockRows(
  batches: readonly InsertBatch[],
  summary: string, // what the confirmation calls them
): Promise<MockRun> {
  const session = useSession.getState
  const { activeConfig, confirmUserSqlDetailed } = session()
  if (activeConfig?.readOnly) return { state: 'failed', message: 'This connection is read-only.' }
  const answer = await confirmUserSqlDetailed(batches[0]?.sql ?? '', { force: true, summary })
  if (!answer.ok) {
    return answer.reason === 'refused'
      ? { state: 'failed', message: answer.message }
      : { state: 'declined' }
  }

  const isSameSession = () => session().activeConfig === activeConfig
  const noteState = (txnState: TxnState | undefined) => {
    if (txnState && isSameSession()) useSession.setState({ txnState })
  }
  const run = async (sql: string, params?: unknown[]) => {
    if (!isSameSession()) throw new Error('The connection changed, so no more rows were inserted.')
    const { txnState } = await ipc.query.run(sql, params, { internal: true })
    noteState(txnState)
    return txnState
  }

  try {
    const insertAll = async () => {
      // A statement that still runs may begin or end a transaction. This one waits until it has ended.
      const isOwn = (await run('SELECT 1')) === 'none'
      if (isOwn) noteState(await ipc.txn.begin())
      try {
        for (const { sql, params } of batches) await run(sql, [...params])
        if (isOwn) noteState(await ipc.txn.commit())
      } catch (error) {
        if (isOwn && isSameSession()) await ipc.txn.rollback().then(noteState, () => {})
        throw error
      }
    }
    await sendForTab(session, 'mock rows', insertAll, 'write')
    return { state: 'done' }
  } catch (error) {
    return { state: 'failed', message: errorText(error) }
  }
}
