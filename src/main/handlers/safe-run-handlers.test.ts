/*
 * Drives the Safe Run handlers against a real test store and a stubbed worker, and reads the
 * history after each decision. The worker's answers are queued one by one, so each must be queued
 * right before the call that uses it up. Two runs are followed in turn: one whose commit fails but
 * can be repeated, and one whose commit ends without a known outcome.
 */
import { expect, test, vi } from 'vitest'
import { openTestStore } from '../../../tests/support/store'
import type { PageSender } from '../../desktop/desktop-shell'
import { errorWithCode } from '../../shared/errors/error-code'
import type { AppContext } from '../app-context'
import { safeRunHandlers } from './safe-run-handlers'

test('a commit is recorded once it is decided, under the connection it ran on', async () => {
  const store = openTestStore()
  const callWorker = vi.fn()
  // Read anew by each call of origin(), so changing it stands for a switch to another connection.
  let connectionId = 'first'
  const session = { callWorker, isReadOnly: false, origin: async () => ({ connectionId }) }
  const handlers = safeRunHandlers({ ...store, session } as unknown as AppContext)
  const sender = {} as PageSender
  const start = async (runId: string) => {
    callWorker.mockResolvedValueOnce({ report: { runId, affected: 2, durationMs: 1 } })
    const secrets = { api_token: 'hunter2' }
    const request = { sql: `UPDATE ${runId} SET t = 'hunter2'`, connectionGen: 1, secrets }
    await handlers['ketrel:query:safeRun'](sender, request)
  }
  const commit = (runId: string) =>
    handlers['ketrel:query:safeRunFinish'](sender, { runId, action: 'commit' })
  // Sorted, so that the expectations don't depend on the order in which the store lists its rows.
  const history = () =>
    store.history
      .listHistory()
      .map(({ sql, error }) => [sql, error])
      .sort()

  await start('a')
  // With this code the run is still open, so nothing is recorded yet and the same run can be
  // committed again.
  callWorker.mockRejectedValueOnce(errorWithCode('SAFE_RUN_STILL_OPEN', 'a lock is missing'))
  await expect(commit('a')).rejects.toThrow('a lock is missing')
  expect(history()).toEqual([])
  connectionId = 'second'
  callWorker.mockResolvedValueOnce({ outcome: { outcome: 'committed' } })
  await commit('a')
  expect(store.history.listHistory()).toMatchObject([{ connectionId: 'first', rowCount: 2 }])

  await start('b')
  callWorker.mockRejectedValueOnce(new Error('hunter2 may or may not have been applied'))
  await expect(commit('b')).rejects.toThrow('may or may not')
  // The second failure must leave no row: the first one already recorded the run and forgot it.
  callWorker.mockRejectedValueOnce(new Error('no such run'))
  await expect(commit('b')).rejects.toThrow('no such run')
  expect(history()).toEqual([
    ['UPDATE a SET t = :api_token', null],
    ['UPDATE b SET t = :api_token', ':api_token may or may not have been applied'],
  ])
})
