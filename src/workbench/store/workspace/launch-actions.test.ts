import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore, schemaOf } from '../../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

const target = { name: 'x', engine: 'postgres', port: 5432, user: 'me', password: '', ssl: false }
const importInto = (database: string, table: string) =>
  ({
    kind: 'import',
    file: { path: '/data/users.csv', name: 'users.csv', size: 1, format: 'csv' },
    into: { ...target, host: 'LOCALHOST', database, readOnly: false },
    table,
  }) as never

async function begin() {
  const tables = [{ schema: 'public', name: 'users', kind: 'table' }]
  const opened = await openSessionStore({
    'conn.introspect': () => ({ ...schemaOf('public'), tables }),
  })
  const { handleLaunch } = await import('./launch-actions')
  const { openPastedConnection } = await import('./open-pasted-connection')
  const { useStructureDialogs } = await import('../structure/use-structure-dialogs')
  return {
    ...opened,
    handleLaunch,
    openPastedConnection,
    dialog: () => useStructureDialogs.getState().dialog,
  }
}

test.each([
  ['users', { table: 'users' }],
  ['people', { table: null, newName: 'people' }],
])('an import into %s connects the saved database and opens its dialog', async (table, wanted) => {
  const { handleLaunch, dialog } = await begin()
  await handleLaunch(importInto('a', table))
  await vi.waitFor(() => expect(dialog()).toMatchObject({ kind: 'import', ...wanted }))
})

test('an import into an unknown database connects nothing, and waits for the user', async () => {
  const { session, bridge, handleLaunch, dialog } = await begin()
  const { useWorkbench } = await import('../use-workbench')
  useWorkbench.setState({ overlay: 'notebook' }) // would hide the form
  await handleLaunch(importInto('elsewhere', 'users'))
  expect(useWorkbench.getState().overlay).toBeNull()
  expect(session.getState()).toMatchObject({
    connectionState: 'idle',
    canvasMode: 'connections',
    dialogPrefill: { database: 'elsewhere' },
  })
  await session.getState().connectSaved('a')
  await vi.waitFor(() => expect(session.getState().schema).not.toBeNull())
  expect(dialog()).toBeNull()
  expect(bridge.calls.some(({ name }) => name === 'conn.connect')).toBe(false)
})

test.each([
  [' KETREL://CONNECT?url=postgres%3A%2F%2Fdb1%2Fsales&name=Sales ', null, 'Sales'],
  ['postgres://app@db1/sales', null, 'db1'],
  ['ketrel://open?workspace=/team', 'Use File > Open workspace folder for workspaces', undefined],
  ['db1:5432', 'Not a connection URL — expected e.g. postgres://user@host/db', undefined],
])('%s is pasted', async (text, problem, name) => {
  const { session, openPastedConnection } = await begin()
  expect(openPastedConnection(text)).toBe(problem)
  expect(session.getState().dialogPrefill?.name).toBe(name)
})
