// Puts made-up rows into a table: all of them or none. In a transaction that the user has open they stay
// pending like everything else in it. They go in as the edits of a grid do, so a value that the server would
// have to bend is refused.

import { errorText } from '../../../shared/errors/error-text'
import { mayHaveCommitted } from '../../../shared/errors/may-have-committed'
import { counted } from '../../../shared/plural'
import { ipc } from '../../base/ipc'
import { sendForTab } from '../../store/query/primary-requests'
import { useSession } from '../../store/use-session'
import type { InsertBatch } from './mock-inserts'

export type MockRun =
  | { readonly state: 'done' }
  | { readonly state: 'declined' } // the user thought better of it
  | { readonly state: 'failed'; readonly message: string }
  | { readonly state: 'unknown'; readonly message: string } // the rows may be there all the same

export async function insertMockRows(
  batches: readonly InsertBatch[],
  table: { readonly schema: string; readonly name: string },
  summary: string, // what the confirmation calls them
): Promise<MockRun> {
  const session = useSession.getState
  const { activeConfig, connectionGen, confirmUserSqlDetailed } = session()
  if (activeConfig?.readOnly) return { state: 'failed', message: 'This connection is read-only.' }
  const answer = await confirmUserSqlDetailed(batches[0]?.sql ?? '', { force: true, summary })
  if (!answer.ok) {
    return answer.reason === 'refused'
      ? { state: 'failed', message: answer.message }
      : { state: 'declined' }
  }

  const updates = batches.map(({ sql, params, rows }) => ({
    sql,
    params: [...params],
    rows,
    table,
    label: LABEL,
  }))
  try {
    const request = { connectionGen, updates }
    const outcome = await sendForTab(
      session,
      'mock rows',
      () => ipc.query.commitEditBatch(request),
      'write',
    )
    if (session().activeConfig === activeConfig) useSession.setState({ txnState: outcome.state })
    const { applied, conflicts, failure } = outcome
    if (conflicts) return { state: 'failed', message: 'The server added no row.' }
    if (!failure) return { state: 'done' }
    // Without transactions, each row was inserted by a statement of its own.
    const stayed = `${counted(applied, 'row')} before it stayed, since this table cannot undo anything.`
    return { state: 'failed', message: `${withoutLabel(failure.message)} ${stayed}` }
  } catch (error) {
    const message = withoutLabel(errorText(error))
    return { state: mayHaveCommitted(error) ? 'unknown' : 'failed', message }
  }
}

const LABEL = 'mock rows'

function withoutLabel(message: string): string {
  const [before, after] = message.split(` (${LABEL}) failed: `, 2)
  return after ?? before!
}
