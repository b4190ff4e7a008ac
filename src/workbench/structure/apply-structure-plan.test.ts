import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../tests/support/session-store'
import { errorWithLoss } from '../../shared/errors/loss'
import type { DdlApplyResult } from '../../shared/jobs/ddl'
import type { ApplyOptions } from './apply-structure-plan'

afterEach(() => vi.unstubAllGlobals())

const adds = { transactional: ['ALTER TABLE t ADD COLUMN a int'], concurrent: [] }
const drops = { transactional: ['ALTER TABLE t DROP COLUMN a'], concurrent: [] }

async function connected(result: DdlApplyResult | Error = { executed: 1 }) {
  const { session, bridge } = await openSessionStore({
    'query.cancel': () => 'sent',
    'structure.apply': () => {
      if (result instanceof Error) throw result
      return result
    },
  })
  const { applyStructurePlan } = await import('./apply-structure-plan')
  await session.getState().connectSaved('a')
  const connection = session.getState().activeConfig
  const apply = (plan = adds, options: Pick<ApplyOptions, 'findObstacle'> = {}) =>
    applyStructurePlan(plan, { summary: 'alter table t', connection, sender: 't', ...options })
  const called = (name: string) => bridge.calls.filter((call) => call.name === name).length
  return { session, apply, called }
}

test('a plan runs only on the database it was made for', async () => {
  const { session, apply, called } = await connected()
  await session.getState().connectSaved('b')
  expect(await apply()).toMatchObject({
    state: 'failed',
    message: expect.stringContaining('made for a.'),
  })
  const connecting = session.getState().connectSaved('a')
  expect(await apply()).toMatchObject({ state: 'failed' })
  expect(called('structure.apply')).toBe(0)
  await connecting
  expect(await apply()).toEqual({ state: 'done' })
})

test('safe mode asks before a plan that drops something, and a read-only connection takes none', async () => {
  const { session, apply, called } = await connected()
  expect(await apply()).toEqual({ state: 'done' })
  const asked = apply(drops)
  expect(session.getState().prodGate).toMatchObject({ summary: 'alter table t' })
  session.getState().cancelProdGate()
  expect(await asked).toEqual({ state: 'declined' })
  session.setState(({ activeConfig }) => ({ activeConfig: { ...activeConfig!, readOnly: true } }))
  expect(await apply()).toMatchObject({ message: expect.stringContaining('read-only') })
  expect(called('structure.apply')).toBe(1)
})

test('a plan that is cancelled while the table is looked at does not run, and the next one does', async () => {
  const { session, apply, called } = await connected()
  const { sendForTab } = await import('../store/query/primary-requests')
  const { cancelUnseenWrite } = await import('../store/edits/cancel-unseen-write')
  const look = async () => {
    void cancelUnseenWrite(session.getState, 't')
    void sendForTab(session.getState, 't', async () => {}) // the table's rows are read again
    return undefined // before a cancel could reach it
  }
  const findObstacle = () => sendForTab(session.getState, 't', look, 'write')
  expect(await apply(adds, { findObstacle })).toMatchObject({
    state: 'failed',
    message: 'Cancelled. Nothing was changed.',
  })
  expect(called('structure.apply')).toBe(0)
  expect(await apply()).toEqual({ state: 'done' })
})

test('whoever gives up reading the rows of a table has not cancelled its change', async () => {
  const error = { message: 'exists', statement: 'ALTER TABLE', index: 0 }
  const { session, apply } = await connected({ executed: 0, error })
  const { requestOf, sendForTab } = await import('../store/query/primary-requests')
  const { giveUpRequest } = await import('../store/query/cancel-in-turn')
  const findObstacle = async () => {
    let endRead = () => {}
    void sendForTab(session.getState, 't', () => new Promise<void>((end) => (endRead = end)))
    giveUpRequest(session.getState, 't')
    setTimeout(endRead)
    await requestOf(session.getState(), 't')!.ended
    return undefined
  }
  expect(await apply(adds, { findObstacle })).toMatchObject({ message: 'exists' })
})

const failure = { statement: 'CREATE INDEX', index: 1 }
test.each<[string, DdlApplyResult | Error, object, number]>([
  [
    'a step failed',
    { executed: 1, error: { ...failure, message: 'exists' } },
    { state: 'failed', message: 'exists', statement: 'CREATE INDEX', executed: 1 },
    1,
  ],
  [
    'nothing ran',
    { executed: 0, error: { ...failure, message: 'Connection terminated.' } },
    { state: 'failed', executed: 0 },
    0,
  ],
  [
    'the commit was not answered',
    { executed: 0, error: { ...failure, message: 'Lost.', mayBeCommitted: true } },
    { state: 'unknown' },
    0,
  ],
  [
    'the connection broke',
    errorWithLoss('It was not re-run.', 'maybe-applied'),
    { state: 'unknown' },
    0,
  ],
])('when %s', async (_, result, outcome, refreshes) => {
  const { apply, called } = await connected(result)
  const before = called('conn.introspect')
  expect(await apply()).toMatchObject(outcome)
  expect(called('conn.introspect') > before).toBe(refreshes > 0)
})
