/*
 * Checks that sorting, filters and staged edits keep up with columns that were renamed or dropped.
 * The first test fills a session store by hand, calls followColumns and compares the resulting
 * state, with a swap of two names as the hardest case of a rename. The second goes through a real
 * table on each engine: it stages changes, drops a column on the server, lets the edits follow and
 * then commits them.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openTable, type TableEngine } from '../../../tests/support/table-server'
import { openSessionStore } from '../../../tests/support/session-store'
import type { ChangedCell, NewRow } from '../store/session/pending-edit'

// Stubbed globals would otherwise leak into the next test.
afterEach(() => vi.unstubAllGlobals())

test('two columns that swap their names take sorting, filters and staged edits along', async () => {
  const { session } = await openSessionStore({ 'query.run': () => ({ columns: [], rows: [] }) })
  await session.getState().connectSaved('a')
  void session.getState().openTable('public', 't')
  // Read right after openTable, which isn't awaited, so the tab has to exist before the call
  // returns its promise.
  const id = session.getState().activeTabId
  const { patchTabById } = await import('../store/tabs/patch-tab')
  // Each list has one column that is renamed and one that is dropped.
  patchTabById(session.setState, id, {
    tableSort: ['a', 'gone'].map((column) => ({ column, direction: 'asc' as const })),
    filters: ['b', 'gone'].map((column) => ({ id: column, column, op: '=' as const, value: '1' })),
  })
  const place = { id: 'e', tabId: id, schema: 'public', table: 't', connectionGen: 1 }
  const edit: ChangedCell = {
    ...place,
    kind: 'update',
    column: 'b',
    oldValue: 'old',
    newValue: 'new',
    pkValues: { a: '7' },
    rowKey: '[["a","7"]]',
  }
  const added: NewRow = { ...place, kind: 'insert', values: { a: '8', b: 'new' } }
  // The last edit names the same column in another table and has to come through unchanged.
  const edits = [edit, added, { ...edit, table: 'other' }]
  session.setState({ pendingEditsByTab: new Map([[id, edits]]) })

  const { followColumns } = await import('./follow-columns')
  // A swap fails if names are replaced one after the other: a would become b and then a again.
  // Each old name must be looked up just once.
  const renamed = new Map(Object.entries({ a: 'b', b: 'a' }))
  followColumns('public', 't', { renamed, dropped: ['gone'] })
  // An array in toMatchObject has to match in length too, so this also proves that the entries for
  // gone were removed.
  expect(session.getState().tabs.find((tab) => tab.id === id)).toMatchObject({
    tableSort: [{ column: 'b' }],
    filters: [{ column: 'a' }],
  })
  // The row key is built from the primary key values, so it has to change along with pkValues.
  expect(session.getState().pendingEditsByTab.get(id)).toEqual([
    { ...edit, column: 'a', pkValues: { b: '7' }, rowKey: '[["b","7"]]' },
    { ...added, values: { b: '8', a: 'new' } },
    { ...edit, table: 'other' },
  ])
})

test.each<TableEngine>(['postgres', 'mysql', 'sqlite'])(
  '%s: after a column was dropped, what is staged for the others can be saved',
  async (engine) => {
    const { server, store, edit, edits, loaded, commit } = await openTable(engine, [
      'CREATE TABLE t (id int PRIMARY KEY, gone varchar(9), b int)',
      `INSERT INTO t VALUES (1, 'old', 1), (2, 'old', 1)`,
    ])
    // This edit is to vanish with its column, while the one of b in the same row stays.
    edit(0, 'gone', 'new')
    edit(0, 'b', '5')
    store().deleteRow(1)
    // The new row has a value for gone, which must be left out of the INSERT without losing the
    // row.
    store().insertRows([{ id: '3', gone: 'new', b: '6' }])
    await server.run('ALTER TABLE t DROP COLUMN gone')
    await store().refreshSchema()
    const { followColumns } = await import('./follow-columns')
    followColumns(server.schema, 't', { renamed: new Map(), dropped: ['gone'] })
    store().refreshTable()
    await loaded()
    expect(await commit()).toBeUndefined()
    expect(edits()).toEqual([])
    // Row 1 was changed to 5, row 2 deleted and row 3 inserted with 6.
    expect(await server.elsewhere('SELECT b FROM t ORDER BY id')).toEqual([5, 6])
    await server.close()
  },
)
