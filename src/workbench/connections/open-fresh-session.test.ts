import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

test('saved connections and data files are both opened afresh', async () => {
  const { session, bridge } = await openSessionStore({
    'conn.connect': () => ({ serverVersion: '1.1.3', engine: 'duckdb' }),
  })
  const { openFreshSession } = await import('./open-fresh-session')
  await session.getState().connectSaved('a')
  await openFreshSession()
  const files = { ...session.getState().savedConnections[0]!, id: 'duckdb-1', engine: 'duckdb' }
  await session.getState().connect(files as never)
  await openFreshSession()
  const opened = bridge.calls.filter(({ name }) => /connect(ById)?$/.test(name))
  expect(opened.map(({ args: [asked] }) => (asked as { id?: string }).id ?? asked)).toEqual([
    ...['a', 'a'],
    ...['duckdb-1', 'duckdb-1'],
  ])
  expect(session.getState().connectionState).toBe('connected')
})

test('a connection of the workspace is opened as its file has it by now', async () => {
  const profile = { id: 'shop', name: 'Shop' }
  const { session } = await openSessionStore({
    'conn.connect': () => ({ serverVersion: '16', engine: 'postgres' }),
    'workspace.profileConfig': () => ({ config: { ...config, database: 'moved' } }),
  })
  const { openFreshSession } = await import('./open-fresh-session')
  const { showSnapshot } = await import('../store/workspace/use-workspace')
  const config = { ...session.getState().savedConnections[0]!, id: 'ws:0123456789ab:shop' }
  await session.getState().connect(config)
  showSnapshot({ id: '0123456789ab', profiles: [profile] } as never)
  await openFreshSession()
  expect(session.getState().activeConfig?.database).toBe('moved')
})
