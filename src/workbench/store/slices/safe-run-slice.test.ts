import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'
import type { ErrorCode } from '../../../shared/errors/error-code'
import type { Loss } from '../../../shared/errors/loss'
import { SAFE_RUN_BLOCKED_NOTE } from '../session/safe-run-state'

afterEach(() => vi.unstubAllGlobals())

const statement = 'UPDATE t SET a = 1 WHERE id = 1'
const body = { kind: 'update', statement, affected: 12, durationMs: 3 }
const report = { ...body, runId: 'r1', nested: false, txnState: 'active', expiresAt: 0 }
const step = (index: number, status: string) => ({ ...body, index, status })
const outcome = (outcome: string, reason?: string) => ({
  runId: 'r1',
  outcome,
  txnState: 'none',
  ...(reason && { reason }),
})

/** A connected store with an editor that holds one UPDATE. */
async function connected(sql = statement) {
  const { session, bridge } = await openSessionStore({ 'query.cancel': () => 'sent' })
  const store = session.getState
  await store().connectSaved('a')
  const tabId = store().openSqlInNewTab(sql)
  const run = () => store().safeRun
  const tab = () => store().tabs.find(({ id }) => id === tabId)!
  const callsOf = (name: string) => bridge.calls.filter((call) => call.name === name)
  async function review(answer: object = report) {
    void store().runSafeRun({ sql, gated: true })
    ;(await bridge.held('query.safeRun')).answer(answer)
    await vi.waitFor(() => expect(run()?.phase).toBe('review'))
  }
  const loseConnection = (connectionGen = 9) => {
    const recovered = { serverVersion: '16', engine: 'postgres', attempts: 1 } as const
    store().handleConnectionRecovered({ ...recovered, connectionGen })
  }
  return { store, bridge, tabId, run, tab, callsOf, review, loseConnection }
}

test('a change is reviewed, committed and then shown as the result of its tab', async () => {
  const { store, bridge, run, tab, callsOf, review } = await connected()
  store().appendPgNotice({ message: 'of an earlier statement' })
  await vi.waitFor(() => expect(tab().queryNotices).toHaveLength(1))
  await review()
  expect(callsOf('query.safeRun')[0]!.args).toEqual([
    { sql: statement, connectionGen: 1, timeoutSec: 300, explain: true },
  ])
  await store().runQuery() // a second press
  expect(tab().queryError).toBeNull()
  const other = store().openSqlInNewTab('SELECT 1')
  await store().runQuery()
  expect(store().tabs.find(({ id }) => id === other)?.queryError).toBe(SAFE_RUN_BLOCKED_NOTE)
  expect(run()?.nudge).toBe(2)

  const committed = store().commitSafeRun()
  void store().rollbackSafeRun() // too late: a decision is on its way
  ;(await bridge.held('query.safeRunFinish')).answer(outcome('committed'))
  await committed
  expect(run()).toMatchObject({ phase: 'committed', endReason: 'user', finishing: null })
  expect(store().tabs.find(({ id }) => id === other)).toMatchObject({
    queryError: expect.stringContaining('was not run'),
    queryLifecycle: { phase: 'idle' }, // it didn't fail
  })
  expect(callsOf('query.safeRunFinish')).toHaveLength(1)
  expect(tab().queryResult).toMatchObject({ command: 'UPDATE', rowCount: 12, sql: statement })
  expect(tab().queryNotices).toEqual([])
  await store().dismissSafeRun()
  expect(run()).toBeNull()
})

test('a statement that is refused during a review does not leave an older result in its place', async () => {
  const { store, bridge, tabId, review } = await connected()
  const other = store().openSqlInNewTab('SELECT 1; SELECT nope')
  const { hideErrorTab, isErrorTabActive, isHeldBack } = await import('../panes/error-view')
  const shown = () => store().tabs.find(({ id }) => id === other)!
  const failing = store().runQuery({ all: true })
  const result = { columns: [], rows: [[1]], rowCount: 1, durationMs: 1 }
  ;(await bridge.held('query.run')).answer(result)
  ;(await bridge.held('query.run')).fail('column "nope" does not exist')
  await failing
  hideErrorTab(shown()) // by choosing the first result
  expect(isErrorTabActive(shown())).toBe(false)

  store().setActiveTab(tabId)
  await review()
  store().setActiveTab(other)
  await store().runQuery()
  expect(isErrorTabActive(shown())).toBe(true)

  hideErrorTab(shown()) // to look something up for the decision, which leaves it there
  void store().rollbackSafeRun()
  ;(await bridge.held('query.safeRunFinish')).answer(outcome('rolledBack'))
  await vi.waitFor(() => expect(shown().queryError).toMatch('was not run'))
  expect(isErrorTabActive(shown())).toBe(false)
  expect(isHeldBack(shown())).toBe(false) // or the tab would say that a Safe Run waits
})

test('a statement that runs is not called held back by a press of Safe Run behind it', async () => {
  const { store, bridge, run, tab } = await connected('INSERT INTO t VALUES (1)')
  const inserted = store().runQuery()
  const insert = await bridge.held('query.run')
  store().openSqlInNewTab(statement)
  void store().runSafeRun() // which waits for it
  store().setActiveTab(tab().id)
  await store().runSafeRun()
  insert.answer({ columns: [], rows: [], rowCount: 1, durationMs: 1 })
  await inserted
  expect(run()?.nudge).toBe(1)
  expect(tab()).toMatchObject({ queryError: null, queryLifecycle: { phase: 'succeeded' } })
})

test('a table that was opened during a review shows its rows after the decision', async () => {
  const { store, bridge, review } = await connected()
  await review()
  void store().openTable('public', 'orders')
  ;(await bridge.held('query.run')).fail('not now', undefined, 'SAFE_RUN_PENDING')
  const table = () => store().tabs.find(({ kind }) => kind === 'table')!
  await vi.waitFor(() => expect(table().queryError).toBe('not now'))
  void store().runQuery()
  ;(await bridge.held('query.run')).fail('still not', undefined, 'SAFE_RUN_PENDING')
  await vi.waitFor(() => expect(table().queryError).toBe('still not'))

  void store().rollbackSafeRun()
  ;(await bridge.held('query.safeRunFinish')).answer(outcome('rolledBack'))
  const result = { columns: [], rows: [[1]], rowCount: 1, durationMs: 1 }
  ;(await bridge.held('query.run')).answer(result)
  await vi.waitFor(() => expect(table()).toMatchObject({ queryError: null, queryResult: result }))
})

test('a script that stopped keeps what ran before, and its last statement can be undone', async () => {
  const script = `${statement}; ${statement}; ${statement}`
  const { store, bridge, run, tab, callsOf, review } = await connected(script)
  const steps = [step(1, 'done'), step(2, 'done'), step(3, 'failed')]
  await review({ ...report, steps, failedAt: 3 })
  await store().commitSafeRun()
  expect(callsOf('query.safeRunFinish')).toHaveLength(0)

  const refused = store().undoSafeRun()
  ;(await bridge.held('query.safeRunUndo')).fail('busy')
  await refused
  expect(run()).toMatchObject({ phase: 'review', notice: 'Undo did not go through: busy' })
  const undone = store().undoSafeRun()
  const remaining = { ...report, steps: [steps[0], steps[2]], failedAt: 3 }
  ;(await bridge.held('query.safeRunUndo')).answer({ report: remaining, outcome: null })
  await undone
  expect(run()).toMatchObject({ phase: 'review', notice: null, report: remaining })

  const committed = store().commitSafeRunPartial()
  const finish = await bridge.held('query.safeRunFinish')
  expect(finish.args).toEqual([{ runId: 'r1', action: 'commitPartial' }])
  finish.answer(outcome('committed'))
  await committed
  expect(tab().queryResults).toHaveLength(1)
})

// What the user reads must say "nothing was saved" only when that is certain.
test.each<[string, object, object, Loss?, ErrorCode?]>([
  [
    'a cursor is open',
    {},
    { phase: 'review', notice: 'a cursor is open' },
    undefined,
    'SAFE_RUN_STILL_OPEN',
  ],
  [
    'deferred constraint violated',
    {},
    {
      phase: 'failed',
      error: 'Commit failed: deferred constraint violated. Nothing was saved.',
      outcomeUnknown: false,
    },
  ],
  ['worker exited', {}, { phase: 'failed', outcomeUnknown: true }, 'dropped'],
  ['not re-run', {}, { phase: 'failed', outcomeUnknown: true }, 'maybe-applied'],
  [
    'connection lost: reset',
    { nested: true },
    { phase: 'rolledBack', endReason: 'disconnect', outcomeUnknown: false },
    'maybe-applied',
  ],
])('a commit that fails with "%s" %o', async (message, changes, expected, loss, code) => {
  const { store, bridge, run, review } = await connected()
  await review({ ...report, ...changes })
  const committed = store().commitSafeRun()
  ;(await bridge.held('query.safeRunFinish')).fail(message, loss, code)
  await committed
  expect(run()).toMatchObject({ ...expected, finishing: null })
})

test('a run that meets a lost connection says what the worker says: none was open', async () => {
  const { store, bridge, run, loseConnection } = await connected()
  const running = store().runSafeRun({ sql: statement, gated: true })
  const start = await bridge.held('query.safeRun')
  loseConnection()
  start.fail('Nothing was changed. Reconnected: try again.', 'undone')
  await running
  expect(run()).toMatchObject({
    phase: 'failed',
    outcomeUnknown: false,
    error: 'Nothing was changed. Reconnected: try again.',
  })
})

test('a run that began only once a lost connection was back is reviewed there', async () => {
  const { store, bridge, run, loseConnection } = await connected()
  void store().runSafeRun({ sql: statement, gated: true })
  const start = await bridge.held('query.safeRun')
  loseConnection()
  start.answer(report)
  await vi.waitFor(() => expect(run()).toMatchObject({ phase: 'review', report }))
  loseConnection(10)
  expect(run()).toMatchObject({ phase: 'rolledBack', endReason: 'disconnect' })
})

test('a connection lost during the commit leaves it unknown until the answer comes', async () => {
  const { store, bridge, run, review, loseConnection } = await connected()
  await review()
  const committed = store().commitSafeRun()
  const finish = await bridge.held('query.safeRunFinish')
  loseConnection()
  expect(run()).toMatchObject({ phase: 'failed', outcomeUnknown: true })
  finish.answer(outcome('committed'))
  await committed
  expect(run()).toMatchObject({ phase: 'committed', outcomeUnknown: false, error: null })
})

test('a run that is given up is never sent while it waits for another statement, and stopped once it runs', async () => {
  const { store, bridge, callsOf } = await connected()
  const { sendForTab } = await import('../query/primary-requests')
  const outcomes = ['nothing-running', 'sent'] // the first comes before the server has begun
  bridge.answers['query.cancel'] = () => outcomes.shift()
  let endOther = () => {}
  const other = sendForTab(store, 'other', () => new Promise<void>((end) => (endOther = end)))
  void store().runSafeRun({ sql: statement, gated: true })
  await store().rollbackSafeRun()
  endOther()
  await other
  void store().runSafeRun({ sql: statement, gated: true })
  const start = await bridge.held('query.safeRun')
  expect([callsOf('query.safeRun'), callsOf('query.cancel')]).toMatchObject([[{}], []])
  await store().rollbackSafeRun()
  await expect.poll(() => callsOf('query.cancel')).toHaveLength(2)
  start.fail('canceling statement due to user request')
})

test('late answers end what nobody waits for any more', async () => {
  const { store, bridge, tabId, run, callsOf, review, loseConnection } = await connected()
  void store().runSafeRun({ sql: statement, gated: true })
  const start = await bridge.held('query.safeRun')
  await store().rollbackSafeRun()
  expect(run()).toMatchObject({ phase: 'rolledBack', endReason: 'user', error: null })
  expect(callsOf('query.cancel')).toHaveLength(1)
  start.answer(report)
  const unseen = await bridge.held('query.safeRunFinish')
  expect(unseen.args).toEqual([{ runId: 'r1', action: 'rollback' }])
  expect(run()?.phase).toBe('rolledBack')

  await review()
  const undo = store().rollbackSafeRun()
  const rollback = await bridge.held('query.safeRunFinish')
  loseConnection()
  rollback.fail('no such run')
  await undo
  expect(run()).toMatchObject({ phase: 'rolledBack', endReason: 'disconnect' })

  await review()
  store().closeTab(tabId)
  ;(await bridge.held('query.safeRunFinish')).fail('gone')
  await vi.waitFor(() => expect(run()).toBeNull())
})

test('a switch of connections does not end a review before the user agrees', async () => {
  const { store, run, callsOf, review } = await connected()
  await review()
  await store().connectSaved('b')
  expect(store()).toMatchObject({ activeConfig: { id: 'a' }, connectionActionGate: { id: 'b' } })
  expect(run()?.phase).toBe('review')
  await store().resolveConnectionAction('discard')
  expect(store().activeConfig?.id).toBe('b')
  expect(callsOf('query.safeRunFinish')).toHaveLength(0) // it went with its session
})

test('on production an ordinary run of a change goes through Safe Run', async () => {
  const { store, bridge, run, callsOf } = await connected()
  await store().setConnectionTag('a', 'prod')
  void store().runQuery()
  const safeRun = await bridge.held('query.safeRun')
  expect(safeRun.args[0]).toMatchObject({ sql: statement })
  await store().dismissSafeRun()
  safeRun.fail('canceling statement due to user request')
  await store().changeSettings(() => ({ connectionAlwaysSafeRun: { a: false } }))
  void store().runQuery()
  await bridge.held('query.run')
  expect(callsOf('query.safeRun')).toHaveLength(1)
  expect(run()).toBeNull()
})

test('what cannot be tried is refused with its reason, and nothing is sent', async () => {
  const { store, run, callsOf } = await connected()
  await store().runSafeRun({ sql: 'SELECT 1' })
  expect(run()).toMatchObject({ phase: 'failed', report: null })
  expect(run()?.error).toMatch(/INSERT, UPDATE, DELETE and MERGE/)
  await store().changeSettings(() => ({ safeModeDefault: 'confirm-writes' }))
  await store().runSafeRun()
  expect(store().prodGate).toMatchObject({ sql: statement, safe: true })
  expect(callsOf('query.safeRun')).toHaveLength(0)
})

test('a Safe Run says why a lost connection could not be opened again for it', async () => {
  const { store, bridge, run, tab } = await connected()
  store().handleWorkerReset()
  bridge.answers['vault.connectById'] = () => Promise.reject(new Error('Nobody there'))
  await store().runSafeRun({ sql: statement })
  expect(tab().queryError).toBe('Nobody there')
  expect(run()).toBeNull()
})
