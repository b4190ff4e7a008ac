/*
 * Drives the explain store against a real session store and a bridge whose held calls the test
 * answers itself, so that an answer can come late or after the dialog has closed. What counts is
 * both what the store shows and which calls reached the bridge: a request that was refused,
 * cancelled or superseded must leave no trace in either.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

const update = {
  sql: 'UPDATE t SET a = :a',
  values: { a: { mode: 'number', value: '5' } },
} as const
/**
 * One row with one cell, and in it the array that holds the plan, already parsed; readPlan takes
 * the array's first item.
 */
const answer = (title: string) => ({ rows: [[[{ Plan: { 'Node Type': title } }]]] })

async function openPlan() {
  const store = await openSessionStore()
  await store.session.getState().connectSaved('a')
  const { useExplain } = await import('./use-explain')
  // Reads the state anew at each call, so that it can be polled. The title is false while no plan
  // is shown.
  const shown = () => {
    const { plan, error, running } = useExplain.getState()
    return { title: plan?.kind === 'steps' && plan.root['Node Type'], error, running }
  }
  return { ...store, explain: useExplain, shown }
}

test('timings of a write are asked for first, and never replaced by a late estimate', async () => {
  const { explain, bridge, session, shown } = await openPlan()
  void explain.getState().open(update)
  const estimate = await bridge.held('query.explain')
  expect(estimate.args).toEqual([{ sql: 'UPDATE t SET a = $1', analyze: false, params: ['5'] }])

  void explain.getState().analyze()
  // The question shows the value in place, while the request above sent a placeholder and its
  // parameter.
  expect(session.getState().prodGate).toMatchObject({ sql: 'UPDATE t SET a = 5' })
  session.getState().cancelProdGate()
  expect(bridge.calls.filter(({ name }) => name === 'query.explain')).toHaveLength(1)

  void explain.getState().analyze()
  session.getState().confirmProdGate()
  // Answered only after analyze has superseded it: its signal is aborted, so the plan is dropped.
  estimate.answer(answer('Late'))
  const analysis = await bridge.held('query.explain')
  expect(analysis.args).toEqual([expect.objectContaining({ analyze: true })])
  expect(shown().title).not.toBe('Late')
  analysis.answer(answer('Timed'))
  await expect.poll(shown).toEqual({ title: 'Timed', error: null, running: null })
})

test('a plan repeats no secret of the variables', async () => {
  const { explain, bridge } = await openPlan()
  const values = { api_token: { mode: 'text', value: 'hunter2' } } as const
  void explain.getState().open({ sql: 'SELECT 1 FROM t WHERE k = :api_token', values })
  const scan = { 'Node Type': 'Seq Scan', Filter: "(k = 'hunter2'::text)" }
  ;(await bridge.held('query.explain')).answer({ rows: [[[{ Plan: scan }]]] })
  // The name of the variable takes the place of the value and of the quotes around it.
  const filter = '(k = :api_token::text)'
  await vi.waitFor(() => {
    expect(explain.getState().plan).toMatchObject({ root: { ...scan, Filter: filter } })
  })
  expect(JSON.stringify(explain.getState().plan)).not.toContain('hunter2')
})

test('safe mode refuses timings of what it would not let run', async () => {
  const { explain, bridge, session, shown } = await openPlan()
  const { settings } = session.getState()
  session.setState({ settings: { ...settings!, safeModeDefault: 'read-only' } })
  const calls = () => bridge.calls.filter(({ name }) => name === 'query.explain').length
  // Both are SELECTs by their form, yet running them has effects. The estimate is still let
  // through, as it runs nothing.
  for (const sql of ["SELECT nextval('ids')", 'SELECT pg_terminate_backend(5)']) {
    void explain.getState().open({ sql, values: {} })
    ;(await bridge.held('query.explain')).answer(answer('Estimate'))
    const before = calls()
    await explain.getState().analyze()
    expect([shown().error, calls()]).toEqual([expect.stringContaining('Safe mode'), before])
  }
})

test('closing stops the estimate or the analysis, but not the statement that it waits for', async () => {
  const { explain, bridge, session } = await openPlan()
  const { sendForTab } = await import('../query/primary-requests')
  const cancels = () => bridge.calls.filter(({ name }) => name === 'query.cancel').length
  bridge.answers['query.cancel'] = () => 'sent'
  const read = { sql: 'SELECT 1', values: {} }

  void explain.getState().open(read)
  const estimate = await bridge.held('query.explain')
  explain.getState().close()
  expect(cancels()).toBe(1) // it may wait for a lock, and all that is run next would wait for it
  estimate.answer(answer('Late'))

  void explain.getState().open(read)
  ;(await bridge.held('query.explain')).answer(answer('Estimate'))
  await expect.poll(() => explain.getState().running).toBeNull()
  let endStatement = () => {}
  const statement = new Promise<void>((end) => (endStatement = end))
  const ofTab = sendForTab(session.getState, 'tab', () => statement)
  // The session is busy with the statement, so the analysis has not been sent when the dialog
  // closes. A cancel now would hit the statement instead.
  void explain.getState().analyze()
  explain.getState().close()
  // That something does not happen cannot be polled for, so the test gives a wrong cancel time to
  // show up.
  await new Promise((settled) => setTimeout(settled, 300))
  endStatement()
  await ofTab
  await new Promise((settled) => setTimeout(settled, 300))
  expect(cancels()).toBe(1)
  // The two estimates; the analysis was given up before its turn came.
  expect(bridge.calls.filter(({ name }) => name === 'query.explain')).toHaveLength(2)
  expect(explain.getState()).toMatchObject({ target: null, plan: null, error: null })
})
