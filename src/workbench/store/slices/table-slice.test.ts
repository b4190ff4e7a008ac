import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore, schemaOf } from '../../../../tests/support/session-store'
import { activeTab } from '../tabs/patch-tab'
import { serializeTabs } from '../tabs/persisted-tab-strip'
import { applyTableView, restoreTableView } from '../tables/table-view'

afterEach(() => vi.unstubAllGlobals())

const column = (table: string) => (name: string, index: number) => ({
  schema: 'public',
  table,
  name,
  dataType: 'int4',
  ordinal: index + 1,
  isPrimaryKey: name === 'id',
  isNullable: true,
  hasDefault: false,
})
const table = (name: string, rowCountEstimate = 10, kind = 'table') => ({
  schema: 'public',
  name,
  kind,
  rowCountEstimate,
})
const schema = {
  ...schemaOf('public'),
  tables: [
    table('a'),
    table('b'),
    table('big', 2_000_000),
    table('v', 5_000_000, 'view'),
    { ...table('csv', 0, 'view'), isSmallFile: true },
  ],
  columns: ['a', 'b', 'big'].flatMap((name) => ['id', 'x', 'y'].map(column(name))),
}

/** Answers a page with the columns that were asked for, and a count with `total`. */
async function connected(total = 1_000) {
  const result = (names: readonly string[], row: unknown[]) => ({
    columns: names.map((name) => ({ name, dataTypeID: 23, dataTypeName: 'int4' })),
    rows: [row],
    rowCount: 1,
    durationMs: 1,
  })
  const counts = { total }
  const store = await openSessionStore({
    'conn.introspect': () => schema,
    'query.run': (sql: string) => {
      const named = [...sql.split(' FROM ')[0]!.matchAll(/"(\w+)"/g)].map(([, name]) => name!)
      const offset = Number(/OFFSET (\d+)/.exec(sql)?.[1] ?? 0)
      const page = result(named.length > 0 ? named : ['id', 'x', 'y'], [1])
      return offset < counts.total ? page : { ...page, rows: [], rowCount: 0 }
    },
    'query.sideband': (sql: string) => result(['n'], [/policies/.test(sql) ? 2 : counts.total]),
  })
  await store.session.getState().connectSaved('a')
  const tab = () => activeTab(store.session.getState())!
  const loaded = () =>
    vi.waitFor(() => {
      expect(tab()).toMatchObject({ queryRunState: 'idle', countLoading: false })
      expect(tab().queryResult).not.toBeNull()
    })
  const open = async (name: string, options = {}) => {
    await store.session.getState().openTable('public', name, options)
    await loaded()
  }
  return { ...store, tab, loaded, open, counts }
}

test('a table that was only looked at makes room for the next one', async () => {
  const { session, open } = await connected()
  const shown = () => session.getState().tabs.flatMap(({ tableName }) => tableName ?? [])
  await open('a')
  await open('b')
  expect(shown()).toEqual(['b'])
  session.getState().setPage(1)
  await open('a')
  expect(shown()).toEqual(['b', 'a'])
  await open('a', { newTab: true })
  await open('b', { preview: false })
  expect(shown()).toEqual(['b', 'a', 'a'])
  expect(activeTab(session.getState())).toMatchObject({ tableName: 'b', preview: false })
})

test('widths belong to columns by name, and come back with the table', async () => {
  const { session, open, tab, loaded, settings } = await connected()
  await open('a')
  session.getState().setColumnWidth(2, 300)
  session.getState().toggleColumnHidden('x')
  await loaded()
  await vi.waitFor(() => expect([...tab().columnWidths]).toEqual([[1, 300]]))
  await vi.waitFor(() =>
    expect(settings.tableColumnState).toEqual({
      'a:public.a': { widths: { y: 300 }, hidden: ['x'], sticky: [] },
    }),
  )
  session.getState().closeTab(tab().id)
  await open('a')
  expect([...tab().hiddenColumns]).toEqual(['x'])
  expect([...tab().columnWidths]).toEqual([[1, 300]])
})

test('only the answer to the newest page is shown', async () => {
  const { session, bridge, open, tab } = await connected()
  await open('a')
  const answer = bridge.answers['query.run']!
  delete bridge.answers['query.run']
  session.getState().setPage(1)
  const first = await bridge.held('query.run')
  session.getState().setPage(2)
  first.fail('too late')
  const second = await bridge.held('query.run')
  expect(tab()).toMatchObject({ queryRunState: 'running', queryError: null })
  bridge.answers['query.run'] = answer
  second.answer({ columns: [], rows: [[2]], rowCount: 1, durationMs: 1 })
  await vi.waitFor(() => expect(tab().queryRunState).toBe('idle'))
  expect(tab()).toMatchObject({ page: 2, queryError: null, queryResult: { rows: [[2]] } })
})

test('a page past the end of a table that shrank moves to its last page', async () => {
  const { session, open, tab, counts } = await connected()
  await open('a')
  session.getState().setPageSize(25)
  session.getState().setPage(9)
  counts.total = 200
  session.getState().refreshTable()
  await vi.waitFor(() => expect(tab()).toMatchObject({ page: 7, queryRunState: 'idle' }))
  expect(tab().sql).toContain('LIMIT 25 OFFSET 175')
})

test('within a transaction the rows are counted where its changes are seen', async () => {
  const { session, open, tab } = await connected(1_000)
  session.setState({ txnState: 'active' })
  await open('a')
  expect(tab().totalRowCount).toBe(1) // which the session of the user says
})

test('large tables are estimated until a filter is set, views only when they show a small file', async () => {
  const { session, bridge, open, tab } = await connected()
  await open('big')
  expect(tab().totalRowCountIsEstimate).toBe(true)
  session.getState().addFilter({ id: 'f', column: 'x', op: '=', value: 'abc' })
  await vi.waitFor(() => expect(tab().totalRowCountIsEstimate).toBe(false))
  await open('v', { newTab: true })
  expect(tab().totalRowCount).toBeNull()
  await open('csv', { newTab: true })
  expect(tab().totalRowCount).toBe(1_000)

  bridge.answers['query.run'] = () => Promise.reject(new Error('column "x" does not exist'))
  session.getState().refreshTable()
  await vi.waitFor(() => expect(tab().queryError).toContain('does not exist'))
  expect(tab().queryResult?.rows).toEqual([[1]])
})

test('a view that the server refuses is not remembered, and can be reset', async () => {
  const { session, bridge, open, tab, loaded, settings } = await connected()
  const remembered = () => serializeTabs([tab()], tab().id).tabs[0]
  await open('a')
  session.getState().setSort(1)
  await loaded()
  const answer = bridge.answers['query.run']!
  bridge.answers['query.run'] = () => Promise.reject(new Error('no ordering operator'))
  session.getState().setSort(2)
  session.getState().toggleColumnHidden('x')
  await vi.waitFor(() => expect(tab().queryError).toContain('ordering operator'))
  expect(tab()).toMatchObject({ tableSort: [{ column: 'y' }], hiddenColumns: new Set(['x']) })
  expect(remembered()).toMatchObject({ tableSort: [{ column: 'x' }] })
  await vi.waitFor(() => expect(settings.tableColumnState).toEqual({}))

  bridge.answers['query.run'] = answer
  session.getState().resetTableView()
  await vi.waitFor(() => expect(tab()).toMatchObject({ queryError: null, queryRunState: 'idle' }))
  expect(tab().sql).not.toMatch(/"[xy]"/)
  expect(remembered()).toMatchObject({ tableSort: [] })
})

test('a view of the assistant is not saved as the choice of the user, and can be taken back', async () => {
  const { session, open, tab, loaded } = await connected()
  const { setState: set, getState: get } = session
  await open('a')
  get().toggleColumnHidden('y')
  get().addFilter({ id: 'off', column: 'x', op: '=', value: '1', enabled: false })
  await loaded()
  const before = tab()
  const view = {
    columns: ['id'],
    filters: [{ column: 'x', op: '>' as const, value: '2' }],
    limit: 5,
  }
  const snapshot = await applyTableView(set, get, before.id, view)
  expect(tab()).toMatchObject({
    hiddenColumns: new Set(['x', 'y']),
    agentHiddenColumns: new Set(['x']),
    filters: [{ value: '2' }, { id: 'off' }],
    pageSize: 5,
  })
  await restoreTableView(set, get, before.id, snapshot)
  const { filters, pageSize, hiddenColumns } = before
  expect(tab()).toMatchObject({ filters, pageSize, hiddenColumns })
  await expect(applyTableView(set, get, 'gone', view)).rejects.toThrow('no longer open')
})

test('a foreign key opens the row it points to', async () => {
  const { session, tab, loaded } = await connected()
  await session.getState().openForeignRow('public', 'a', 'id', 7, [{ column: 'x', value: 'k' }])
  await loaded()
  expect(tab().filters).toMatchObject([
    { column: 'id', op: '=', value: '7' },
    { column: 'x', op: '=', value: 'k' },
  ])
})

test('a table that one has clicked past is given up, and those in between are never read', async () => {
  const { session, bridge, open } = await connected()
  const callsOf = (method: string) => bridge.calls.filter(({ name }) => name === method)
  await open('a')
  delete bridge.answers['query.run']
  bridge.answers['query.cancel'] = () => 'sent'
  const before = callsOf('query.run').length
  for (const name of ['v', 'b', 'big']) await session.getState().openTable('public', name)
  const slow = await bridge.held('query.run')
  expect(slow.args[0]).toContain('"v"')
  await expect.poll(() => callsOf('query.cancel')).toHaveLength(1)
  expect(callsOf('query.run')).toHaveLength(before + 1)
  slow.fail('canceling statement due to user request')
  const big = await bridge.held('query.run')
  expect(big.args[0]).toContain('"big"')

  // Within a transaction, a cancel would undo it.
  session.setState({ txnState: 'active' })
  for (const page of [1, 2, 3]) session.getState().setPage(page)
  await new Promise((resolve) => setTimeout(resolve, 700))
  expect(callsOf('query.cancel')).toHaveLength(1)
  big.fail('given up')
  const last = await bridge.held('query.run')
  expect(last.args[0]).toContain('OFFSET 150')

  const { sendForTab } = await import('../query/primary-requests')
  const { id } = activeTab(session.getState())!
  const saved = sendForTab(session.getState, id, () => Promise.resolve('saved'), 'write')
  session.getState().closeTab(id)
  last.fail('given up')
  expect(await saved).toBe('saved')
})
