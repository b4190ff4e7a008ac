import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

async function connected() {
  const { session, bridge } = await openSessionStore()
  const store = session.getState
  await store().connectSaved('a')
  await store().changeSettings(() => ({ safeModeDefault: 'confirm-writes' }))
  return { session, store, bridge }
}

const write = 'INSERT INTO t VALUES (1)'

test('one question at a time: a second one is declined, and the first gets its answer', async () => {
  const { store } = await connected()
  const first = store().confirmUserSqlDetailed(write, { summary: 'Import 3 rows' })
  expect(store().prodGate).toMatchObject({ kind: 'external', summary: 'Import 3 rows' })
  expect(await store().confirmUserSqlDetailed(write)).toEqual({
    ok: false,
    reason: 'declined',
    message: 'Another confirmation is already open — answer it first.',
  })
  store().confirmProdGate()
  expect(await first).toEqual({ ok: true })
  expect(store().prodGate).toBeNull()

  const cancelled = store().confirmUserSql(write)
  store().cancelProdGate()
  expect(await cancelled).toBe(false)
  expect(await store().confirmUserSql('SELECT 1')).toBe(true)
})

test('a confirmation holds for the session that continues a lost one, unless a transaction was open', async () => {
  const { session, store, bridge } = await connected()
  const { useUpdateToasts } = await import('../use-update-toasts')
  const lastToast = () => useUpdateToasts.getState().toasts.at(-1)
  let connectionGen = 8
  const recover = () => {
    const recovered = { serverVersion: '16', engine: 'postgres', attempts: 1 } as const
    store().handleConnectionRecovered({ ...recovered, connectionGen: ++connectionGen })
  }
  const asked = store().confirmUserSql(write)
  recover()
  store().confirmProdGate()
  expect(await asked).toBe(true)

  session.setState({ txnState: 'active' })
  const askedWithin = store().confirmUserSql(write)
  recover()
  store().confirmProdGate()
  expect(await askedWithin).toBe(false)
  expect(lastToast()).toMatchObject({
    title: 'Nothing was run',
    detail: 'The transaction in which it would have run has ended with its connection.',
  })

  store().openSqlInNewTab(write)
  await store().runQuery()
  const connecting = store().connectSaved('b')
  store().confirmProdGate()
  expect(lastToast()).toMatchObject({
    detail: 'The connection that you were asked about is no longer open.',
  })
  await connecting
  expect(bridge.calls.some(({ name }) => name === 'query.run')).toBe(false)
})

test('a confirmed run goes to the tab that asked, or nowhere when it is closed', async () => {
  const { store, bridge } = await connected()
  const asking = store().openSqlInNewTab(write)
  await store().runQuery()
  expect(store().prodGate).toMatchObject({ sql: write, tabId: asking })
  store().addTab()
  store().confirmProdGate()
  expect(store().activeTabId).toBe(asking)
  ;(await bridge.held('query.run')).answer({ columns: [], rows: [], rowCount: 1, durationMs: 1 })
  await vi.waitFor(() =>
    expect(store().tabs.every((tab) => tab.queryRunState === 'idle')).toBe(true),
  )

  await store().runQuery()
  store().closeTab(asking)
  store().confirmProdGate()
  expect(bridge.calls.filter(({ name }) => name === 'query.run')).toHaveLength(1)
})

test('a text that stands for more than it shows asks at every level', async () => {
  const { store } = await connected()
  await store().changeSettings(() => ({ safeModeDefault: 'off' }))
  expect(await store().confirmUserSql(write, { force: true })).toBe(true)
  const asked = store().confirmUserSql(write, { force: true, isPartial: true })
  expect(store().prodGate).toMatchObject({ reason: 'safe-mode' })
  store().confirmProdGate()
  expect(await asked).toBe(true)
  await store().changeSettings(() => ({ safeModeDefault: 'read-only' }))
  expect(await store().confirmUserSql(write, { isPartial: true })).toBe(false)
  expect(store().prodGate).toBeNull()
})
