import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore, schemaOf } from '../../../../tests/support/session-store'
import { MAX_SQL_CHARS } from '../tabs/persisted-tab-strip'

afterEach(() => vi.unstubAllGlobals())

type Store = Awaited<ReturnType<typeof openSessionStore>>

const texts = ({ session }: Store) => session.getState().tabs.map(({ sql }) => sql)
const long = 'x'.repeat(MAX_SQL_CHARS + 1)

async function textsAtRisk({ session }: Store): Promise<number> {
  const { flushPersistedTabs, unrestorableDirtyTabs } = await import('../tabs/tab-persistence')
  await flushPersistedTabs()
  return unrestorableDirtyTabs(session.getState())
}

test.each<[string, string, number, (store: Store) => unknown]>([
  ['stored tabs', 'select 1', 0, () => {}],
  ['a full storage', 'select 1', 1, ({ storage }) => (storage.full = true)],
  [
    'a full disk',
    'select 1',
    1,
    ({ bridge }) => (bridge.answers['recovery.keepTabs'] = () => false),
  ],
  ['a text too long to store', long, 1, () => {}],
  [
    'tabs that are not restored',
    'select 1',
    1,
    ({ session }) => session.getState().updateSettings({ restoreWorkspace: false }),
  ],
  ['a disconnect before typing', 'select 1', 0, ({ session }) => session.getState().disconnect()],
])('unsaved text survives a look at another connection: %s', async (_, sql, atRisk, prepare) => {
  const store = await openSessionStore()
  const { connectSaved, openSqlInNewTab } = store.session.getState()
  await connectSaved('a')
  await prepare(store)
  openSqlInNewTab(sql)
  expect(await textsAtRisk(store)).toBe(atRisk)
  await connectSaved('b')
  expect(texts(store)).toEqual([''])
  expect(await textsAtRisk(store)).toBe(atRisk)
  await connectSaved('a')
  expect(texts(store)).toContain(sql)
  expect(await textsAtRisk(store)).toBe(atRisk)
})

test.each([['select 1'], []])(
  'what was typed before the first connect stays, and is stored, beside %o',
  async (...stored) => {
    const store = await openSessionStore()
    const { connectSaved, openSqlInNewTab, closeTab, activeTabId } = store.session.getState()
    const tabs = stored.map((sql) => ({ kind: 'sql', title: 'old', sql }))
    const strip = { v: 1, activeIndex: 0, tabs }
    store.storage.items.set('ketrel.tabs.v1.a', JSON.stringify(strip))
    openSqlInNewTab('select 2')
    closeTab(activeTabId)
    expect(await textsAtRisk(store)).toBe(1)
    await connectSaved('a')
    expect(texts(store)).toEqual([...stored, 'select 2'])
    expect(await textsAtRisk(store)).toBe(0)
    expect(store.storage.items.get('ketrel.tabs.v1.a')).toContain('select 2')
  },
)

test('a crash journal brings back its tabs, and its edits even without their tab', async () => {
  const store = await openSessionStore()
  const { setPendingRecoveries } = await import('./pending-recoveries')
  const edit = {
    kind: 'update' as const,
    schema: 'crm',
    table: 'users',
    pkValues: { id: '1' },
    column: 'name',
    oldValue: 'a',
    newValue: 'b',
  }
  setPendingRecoveries({
    unclean: true,
    cause: 'exit',
    announce: [],
    hasLog: false,
    journals: [
      {
        v: 1,
        savedAt: 0,
        connectionId: 'a',
        txnActive: false,
        strip: {
          v: 1,
          activeIndex: 1,
          tabs: [
            { kind: 'gone' },
            { kind: 'table', title: 't', tableSchema: 'public', tableName: 't' },
          ],
        },
        edits: [
          { ...edit, tabIndex: 1 },
          { ...edit, tabIndex: 0 },
          { ...edit, tabIndex: Number.MAX_SAFE_INTEGER },
        ],
      },
    ],
  })
  await store.session.getState().connectSaved('a')
  const { tabs, pendingEditsByTab, activeTabId } = store.session.getState()
  expect(tabs.map(({ title }) => title)).toEqual(['t', 'crm.users'])
  expect(activeTabId).toBe(tabs[0]?.id)
  expect(tabs.map(({ id }) => pendingEditsByTab.get(id)?.length)).toEqual([1, 2])

  store.session.setState({ pendingEditsByTab: new Map() })
  await store.session.getState().connectSaved('b')
  await store.session.getState().connectSaved('a')
  expect(store.session.getState().pendingEditsByTab.size).toBe(0)
})

test('the tab that the window opened with has the page size of the settings', async () => {
  const { session } = await openSessionStore()
  await session.getState().updateSettings({ defaultPageSize: 300 })
  await session.getState().connectSaved('a')
  expect(session.getState().tabs.map(({ pageSize }) => pageSize)).toEqual([300])
})

test('with a full storage the tabs return as they were left, not as they were last stored', async () => {
  const store = await openSessionStore()
  const { connectSaved, openSqlInNewTab, setSql, closeTab } = store.session.getState()
  await connectSaved('a')
  const closed = openSqlInNewTab('select 0')
  const changed = openSqlInNewTab('select 1')
  await textsAtRisk(store)
  store.storage.full = true
  setSql('select 1, 2')
  closeTab(closed)
  await connectSaved('b')
  await connectSaved('a')
  expect(texts(store)).toEqual(['', 'select 1, 2'])
  expect(store.session.getState().activeTabId).toBe(changed)
})

test('text of a connection that nobody can open again counts as unsaved, and goes along', async () => {
  const store = await openSessionStore({ 'vault.delete': () => undefined })
  const { connectSaved, openSqlInNewTab, deleteSaved, savedConnections } = store.session.getState()
  await connectSaved('a')
  openSqlInNewTab('select 1')
  expect(await textsAtRisk(store)).toBe(0)
  store.bridge.answers['vault.list'] = () => savedConnections.slice(1)
  await deleteSaved('a')
  expect(await textsAtRisk(store)).toBe(1)
  await connectSaved('b')
  expect(texts(store)).toEqual(['select 1'])
  expect(await textsAtRisk(store)).toBe(0)
  expect([...store.storage.items.keys()]).not.toContain('ketrel.tabs.v1.a')
})

test('while its schema loads a connection shows its own tabs, and its tables wait for their keys', async () => {
  const store = await openSessionStore()
  const { session, bridge, storage } = store
  const tabs = [{ kind: 'table', title: 't', tableSchema: 'public', tableName: 't' }]
  storage.items.set('ketrel.tabs.v1.b', JSON.stringify({ v: 1, activeIndex: 0, tabs }))
  await session.getState().connectSaved('a')
  session.getState().openSqlInNewTab('delete from meant_for_a')

  const introspect = bridge.answers['conn.introspect']!
  delete bridge.answers['conn.introspect']
  const connecting = session.getState().connectSaved('b')
  const slow = await bridge.held('conn.introspect')
  expect(session.getState().tabs.map(({ title }) => title)).toEqual(['t'])
  session.getState().openSqlInNewTab('select 2')
  expect(bridge.calls.map(({ name }) => name)).not.toContain('query.run')

  bridge.answers['conn.introspect'] = introspect
  slow.answer(schemaOf('public'))
  await connecting
  expect((await bridge.held('query.run')).args[0]).toContain('"t"')
  expect(texts(store)).toContain('select 2')
})

test('after a failed write only those texts are at risk that a restart would not bring back', async () => {
  const store = await openSessionStore()
  const { connectSaved, openSqlInNewTab, setSql } = store.session.getState()
  await connectSaved('a')
  openSqlInNewTab('select 1')
  openSqlInNewTab('select 2')
  expect(await textsAtRisk(store)).toBe(0)
  store.bridge.answers['recovery.keepTabs'] = () => false
  setSql('select 3')
  expect(await textsAtRisk(store)).toBe(1)
  store.bridge.answers['recovery.keepTabs'] = () => true
  setSql('select 34')
  expect(await textsAtRisk(store)).toBe(0)
})

test.each<[string, number | undefined, string]>([
  ['lost its tabs', undefined, 'from the copy'],
  ['has older ones', 1, 'from the copy'],
  ['has newer ones', 3, 'from the page'],
])('when the storage of the page %s, the connection opens with the newest', async (_, at, sql) => {
  const store = await openSessionStore()
  const { items } = store.storage
  const stripOf = (sql: string) =>
    JSON.stringify({ v: 1, activeIndex: 0, tabs: [{ kind: 'sql', title: 't', sql }] })
  const copy = { connectionId: 'a', savedAt: 2, strip: stripOf('from the copy') }
  store.bridge.answers['recovery.keptTabs'] = () => [copy]
  if (at !== undefined) items.set('ketrel.tabs.v1.a', stripOf('from the page'))
  if (at !== undefined) items.set('ketrel.tabs.savedAt.a', String(at))
  await (await import('../tabs/stored-strips')).bringBackLostStrips()
  await store.session.getState().connectSaved('a')
  expect(texts(store)).toEqual([sql])
})

test('whoever leaves a connection while a write runs is still warned on the way back', async () => {
  const { session, bridge } = await openSessionStore()
  const { connectSaved, openSqlInNewTab, runQuery } = session.getState()
  await connectSaved('a')
  const write = 'UPDATE t SET a = 1 WHERE id = 1'
  openSqlInNewTab(write)
  void runQuery()
  await bridge.held('query.run')
  await connectSaved('b')
  expect(session.getState().activeConfig?.id).toBe('a') // the user is asked first
  await session.getState().resolveConnectionAction('discard')
  await connectSaved('a')
  expect(session.getState().tabs.find(({ sql }) => sql === write)).toMatchObject({
    queryLifecycle: { phase: 'unknown' },
    queryError: expect.stringContaining('may or may not have been applied'),
  })
})
