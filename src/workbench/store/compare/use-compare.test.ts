import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

const result = (...ids: number[]) => ({
  columns: [{ name: 'id', dataTypeID: 23, dataTypeName: 'int4' }],
  rows: ids.map((id) => [id]),
  rowCount: ids.length,
  durationMs: 1,
})
const query = (sql: string, connectionId: string | null = null) =>
  ({ kind: 'query', connectionId, sql }) as const

async function connected() {
  const cancelled = vi.fn()
  const { session, bridge } = await openSessionStore({
    'query.cancelAux': () => cancelled('aux'),
    'compare.cancel': () => cancelled('other'),
  })
  const { useCompare } = await import('./use-compare')
  await session.getState().connectSaved('a')
  const of = (tabId: string) => useCompare.getState().sessions.get(tabId)
  return { session, bridge, compare: useCompare.getState(), of, cancelled }
}

test('two sides of the open connection take turns, and stopping the waiting one lets the other go on', async () => {
  const { session, bridge, compare, of, cancelled } = await connected()
  const tabId = compare.open(query('select 1'), query('select 2'))
  const first = await bridge.held('compare.run')
  expect(bridge.calls.filter(({ name }) => name === 'compare.run')).toHaveLength(1)
  compare.clearSide(tabId, 'b')
  expect(cancelled).not.toHaveBeenCalled()
  compare.setSide(tabId, 'b', query('select 3', 'b')) // on another connection nothing waits
  ;(await bridge.held('compare.run')).answer(result(1, 2, 3))
  first.answer(result(1, 2))

  await vi.waitFor(() => expect(of(tabId)?.phase).toBe('done'))
  expect(of(tabId)?.result?.summary).toMatchObject({ unchanged: 2, added: 1 })
  expect(of(tabId)?.options.keys).toEqual(['id'])
  const title = () => session.getState().tabs.find(({ id }) => id === tabId)?.title
  expect(title()).toBe('a vs b')
  session.getState().renameTab(tabId, 'mine')
  await session.getState().updateSettings({ presentationMode: true }) // may hide a host in its name
  expect(title()).toBe('mine')

  compare.rerunSide(tabId, 'a')
  const late = await bridge.held('compare.run')
  session.getState().closeTab(tabId)
  expect(cancelled.mock.calls).toEqual([['aux']])
  late.answer(result(9))
  expect(of(tabId)).toBeUndefined()
})

test('a side says why it has no rows, and a saved comparison runs both queries again', async () => {
  const { session, bridge, compare, of } = await connected()
  const empty = session.getState().openSqlInNewTab('select 1')
  const tabId = compare.open({ kind: 'tab', tabId: empty }, query('delete from t', 'b'))
  expect(of(tabId)?.a.error).toBe('That tab has no rows to compare. Run a query first.')
  ;(await bridge.held('compare.run')).fail('rejected: not read-only')
  await vi.waitFor(() => expect(of(tabId)?.b.error).toMatch(/^not read-only\. Compare runs one/))

  compare.setSide(tabId, 'a', query('select 1'))
  ;(await bridge.held('compare.run')).answer(result(1))
  compare.save(tabId, ' ')
  const { savedList } = await import('./saved-comparison')
  await vi.waitFor(() => expect(savedList(session.getState())).toHaveLength(1))
  const [saved] = savedList(session.getState())
  expect(saved).toMatchObject({
    name: 'Comparison',
    b: { connectionId: 'b', sql: 'delete from t' },
  })
  // Each side stays with its connection, whichever is open now, and never passes for another.
  await session.getState().connectSaved('b')
  const later = compare.open()
  compare.load(later, {
    ...saved!,
    b: { connectionId: 'gone', connectionName: 'Old shop', sql: 'select 5' },
  })
  const a = await bridge.held('compare.run')
  const b = await bridge.held('compare.run')
  expect([a, b].map(({ args }) => args[0])).toMatchObject([
    { connectionId: 'a', sql: 'select 1' },
    { connectionId: 'gone', sql: 'select 5' },
  ])
  a.answer(result(1))
  b.fail('That connection is not saved any more.')
  await vi.waitFor(() =>
    expect(of(later)?.b).toMatchObject({
      status: 'error',
      connectionName: 'Old shop',
      error: 'That connection is not saved any more.',
    }),
  )
  expect(of(later)?.phase).toBe('idle')
})
