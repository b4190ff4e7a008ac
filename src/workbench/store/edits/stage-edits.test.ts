/*
 * Drives the store's staging of edits through tables opened on a database engine, from the first
 * change of a cell to the saved row. Each test opens its own table through `open` or `openOn`,
 * changes it by the store's actions, and then checks the staged edits, the rows as drawn with
 * those edits, or what the server holds. The servers opened this way collect in one shared list,
 * which is emptied after each test. Actions that fetch or save must be awaited before the checks,
 * while staging a cell takes effect at once.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { processorTime } from '../../../../tests/support/processor-time'
import { openTable, type TableEngine } from '../../../../tests/support/table-server'
import { overlayRows, pendingInsertsFor } from './overlay-rows'
import { summarizeEdits } from './summarize-edits'

/**
 * Filled by `openOn`. The hook takes the entries out with `splice(0)`, so no server is closed a
 * second time after a later test.
 */
const opened: { close(): unknown }[] = []
afterEach(async () => {
  for (const server of opened.splice(0)) await server.close()
  vi.unstubAllGlobals()
})

const open = (...create: string[]) => openOn('sqlite', ...create)

/**
 * The helpers ask the store anew at each call, so they stay right after a reload has replaced the
 * tab's result.
 */
async function openOn(engine: TableEngine, ...create: string[]) {
  const table = await openTable(engine, create)
  const { server, store, tab, column } = table
  opened.push(server)
  const edits = () => store().pendingEditsByTab.get(tab().id) ?? []
  return {
    ...table,
    edits,
    edit: (rowIndex: number, name: string, value: string | null) =>
      store().updateCell(rowIndex, column(name), value),
    // The key is given as `id`, so this only suits tables with that key. Staged new rows are not
    // among the result; `pendingInsertsFor` gives those.
    drawn() {
      return overlayRows(tab().id, tab().queryResult!, ['id'], store().pendingEditsByTab)
    },
  }
}

/**
 * The number in the third document is above 2^53. As JavaScript numbers, 12345678901234567 and
 * 12345678901234568 are equal, so a comparison of parsed documents would miss a change of the last
 * digit.
 */
const people = [
  'CREATE TABLE t (id INTEGER PRIMARY KEY, name TEXT, doc JSON)',
  `INSERT INTO t VALUES (1, 'Ann', '{"a": 1}'), (2, '', NULL), (3, 'Cid', '{"n": 12345678901234567}')`,
]

test('a cell has one edit, which keeps the loaded value and goes when that value is back', async () => {
  const { store, edit, edits } = await open(...people)
  edit(0, 'name', 'Bob')
  edit(1, 'name', null) // NULL is not the empty text
  const [first] = edits()
  edit(0, 'name', 'Bea')
  // The second edit of the name takes the place of the first under the same id, and its old value
  // is still the loaded 'Ann', not 'Bob'.
  expect(edits()).toMatchObject([
    { id: first!.id, oldValue: 'Ann', newValue: 'Bea' },
    { oldValue: '', newValue: null },
  ])
  edit(0, 'name', 'Ann')
  edit(0, 'doc', '{ "a":1 }') // only blanks differ
  expect(edits()).toHaveLength(1)
  edit(2, 'doc', '{"n": 12345678901234568}') // only the last digit differs
  expect(edits()).toHaveLength(2)
  edit(2, 'doc', '{"n":12345678901234567}')
  expect(edits()).toHaveLength(1)
  store().revertPendingEdits()
  expect(store().pendingEditsByTab.size).toBe(0)
})

test('rows are marked and unmarked for deletion, their edits wait behind the mark', async () => {
  const { store, edit, edits, drawn, tab } = await open(...people)
  edit(0, 'name', 'Bob')
  store().deleteRow(0)
  // Row 0 is marked already and row 1 is not. Such a mixed selection marks the rest and unmarks
  // nothing; only when all its rows are marked, as further down, does the same call take the marks
  // away.
  store().deleteRows([0, 1])
  store().insertRows([{ name: 'new' }])
  expect(summarizeEdits(edits())).toBe('1 update, 1 insert, 2 deletes')
  expect(drawn().map(({ status }) => status)).toEqual(['deleted', 'deleted', 'clean'])
  expect(() => edit(0, 'name', 'Cy')).toThrow('marked for deletion')
  // A paste over many cells counts the cells it may not change, where the edit of a single cell
  // throws.
  expect(store().updateCells([{ rowIndex: 0, columnIndex: 1, value: 'Cy' }]).skipped).toBe(1)

  store().deleteRows([1, 0])
  expect(drawn()[0]).toMatchObject({ status: 'edited', row: [1, 'Bob', '{"a": 1}'] })
  expect(pendingInsertsFor(tab().id, store().pendingEditsByTab)).toHaveLength(1)
})

test('edits find their rows again in another order', async () => {
  const { store, edit, loaded, drawn, column } = await open(...people)
  edit(0, 'name', 'Zoe')
  // Sorting twice by the same column ends in descending order, so the edited row with id 1 moves
  // from first to last.
  store().setSort(column('id'))
  store().setSort(column('id'))
  await loaded()
  expect(drawn().map(({ row }) => row[1])).toEqual(['Cid', '', 'Zoe'])
})

test('a row without a key is not edited, but new rows are taken', async () => {
  const { store, edit } = await openOn(
    'postgres',
    'CREATE TABLE t (name text)',
    `INSERT INTO t VALUES ('Ann')`,
  )
  expect(() => edit(0, 'name', 'Bob')).toThrow('table has no primary key — cannot edit rows safely')
  expect(() => store().deleteRow(0)).toThrow('cannot delete rows safely')
  expect(store().insertRows([{ name: 'Bob' }, { name: null }])).toBe(2)
  store().toggleEditMode()
  expect(() => store().insertRows([{}])).toThrow('edit mode is off')
})

test('of rows that share a key none is edited', async () => {
  // Without the type INTEGER, SQLite admits several NULLs in a primary key, and without any type
  // it keeps 1 and '1' apart. Both pairs still count as one key here, so only 'z' names a single
  // row.
  const { store, edit, edits } = await open(
    'CREATE TABLE t (id PRIMARY KEY, name TEXT)',
    `INSERT INTO t VALUES (NULL, 'Ann'), (NULL, 'Bob'), (1, 'Cid'), ('1', 'Dot'), ('z', 'Eve')`,
  )
  for (const row of [0, 1, 2, 3]) {
    expect(() => edit(row, 'name', 'new')).toThrow('another row has the same key')
    expect(() => store().deleteRow(row)).toThrow('another row has the same key')
  }
  edit(4, 'name', 'new')
  expect(edits()).toHaveLength(1)
})

test('a copy has the columns that are hidden, and the changes that are not saved', async () => {
  const { store, edit, edits, loaded } = await open(...people)
  store().toggleColumnHidden('doc')
  await loaded()
  edit(2, 'name', 'Dot')
  await store().duplicateRow(2)
  // The name comes from the staged edit, and the hidden document arrives with all its digits.
  expect(edits()[1]).toMatchObject({
    kind: 'insert',
    values: { name: 'Dot', doc: '{"n": 12345678901234567}' },
  })
})

test('production asks before edits are saved, and read-only safe mode refuses', async () => {
  const { server, store, edit, edits, tab } = await open(...people)
  await store().setConnectionTag('a', 'prod')
  edit(0, 'name', 'Bob')
  await store().commitPendingEdits()
  expect(store().prodGate).toMatchObject({ kind: 'commitEdits', summary: '1 update' })
  expect(store().prodGate?.sql).toMatch(/^UPDATE .*;$/)
  store().confirmProdGate()
  // Confirming hands back nothing to await here, so the test polls until the edits are gone.
  await vi.waitFor(() => expect(edits()).toHaveLength(0))
  expect(await server.elsewhere('SELECT name FROM t WHERE id = 1')).toEqual(['Bob'])
  expect(tab().queryResult?.rows[0]?.[1]).toBe('Bob') // before the page is read again

  edit(0, 'name', 'Cy')
  await store().changeSettings(() => ({ connectionSafeMode: { a: 'read-only' } }))
  await store().commitPendingEdits()
  expect(store().pendingEditsErrors.get(tab().id)?.message).toContain(
    'Safe mode is set to read-only',
  )
  expect(edits()).toHaveLength(1)
})

test('ten thousand pasted cells are staged in half a second and saved together', async () => {
  const numbers = `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 2000)`
  const { server, store, loaded, edits } = await open(
    'CREATE TABLE t (id INTEGER PRIMARY KEY, a TEXT, b TEXT, c TEXT, d TEXT, e TEXT)',
    `INSERT INTO t SELECT i, 'x', 'x', 'x', 'x', 'x' FROM (${numbers} SELECT i FROM n)`,
  )
  store().setPageSize(2_000)
  await loaded()
  // Five cells for each row, past the id in column 0: index 7 becomes row 1, column 3, value 'v7'.
  const cells = Array.from({ length: 10_000 }, (_, index) => ({
    rowIndex: Math.floor(index / 5),
    columnIndex: (index % 5) + 1,
    value: `v${index}`,
  }))
  const spent = processorTime()
  expect(store().updateCells(cells).queued).toBe(10_000)
  expect(spent()).toBeLessThan(500)
  await store().commitPendingEdits()
  expect(edits()).toHaveLength(0)
  expect(
    await server.elsewhere(`SELECT count(*) FROM t WHERE a LIKE 'v%' AND e LIKE 'v%'`),
  ).toEqual([2_000])
})

// Dots mean day first in all three cases. '04/03/24' is April 3 under MDY, March 4 under DMY, and
// 2004-03-24 in MySQL, which reads the year first.
test.each<[TableEngine, string, string[]]>([
  // What the session says about dates with slashes, and the days that are meant.
  ['postgres', `SET datestyle = 'ISO, MDY'`, ['2024-03-04', '2024-04-03', '2024-03-05']],
  ['postgres', `SET datestyle = 'ISO, DMY'`, ['2024-03-04', '2024-03-04', '2024-03-05']],
  ['mysql', `SET sql_mode = 'STRICT_TRANS_TABLES'`, ['2024-03-04', '2004-03-24', '2024-03-05']],
])('%s after %s shows a typed date as it will be stored', async (engine, setting, days) => {
  const { server, store, tab, edit, edits, loaded, commit } = await openOn(
    engine,
    'CREATE TABLE t (id int PRIMARY KEY, day date, note varchar(20))',
    'INSERT INTO t (id) VALUES (1), (2)',
  )
  await server.run(setting)
  const { queryResult } = tab()
  store().refreshTable()
  // The old result stays in place until the new one arrives, so a changed reference is the sign
  // that the refresh is done.
  await vi.waitFor(() => expect(tab().queryResult).not.toBe(queryResult))
  await loaded()
  edit(0, 'day', '04.03.24')
  edit(1, 'day', '04/03/24')
  // The same text in a varchar column must stay as typed.
  edit(1, 'note', '04/03/24')
  store().insertRows([{ id: '3', day: '05.03.2024' }])
  expect(edits()).toMatchObject([
    { newValue: days[0] },
    { newValue: days[1] },
    { newValue: '04/03/24' },
    { values: { day: days[2] } },
  ])
  expect(await commit()).toBeUndefined()
  const text = engine === 'mysql' ? 'CAST(day AS char)' : 'day::text'
  expect(await server.elsewhere(`SELECT ${text} FROM t ORDER BY id`)).toEqual(days)
})
