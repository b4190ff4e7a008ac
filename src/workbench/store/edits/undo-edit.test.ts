/*
 * Checks undo and redo of staged changes against a small table, through the same store actions
 * that the grid's changes take. Each test opens its table with open(), stages edits and compares
 * the staged list before and after each step. Together they cover walking the steps both ways,
 * what a commit does to them, and what ends them, such as a new connection or a closed tab.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openTable, type TableEngine } from '../../../../tests/support/table-server'

const opened: { close(): unknown }[] = []
afterEach(async () => {
  // splice(0) also empties the list, so the next test doesn't close the same server again.
  for (const server of opened.splice(0)) await server.close()
  vi.unstubAllGlobals()
})

async function open(engine: TableEngine = 'sqlite') {
  const table = await openTable(engine, [
    'CREATE TABLE t (id int PRIMARY KEY, name varchar(9), n int CHECK (n < 100))',
    `INSERT INTO t VALUES (1, 'Ann', 1), (2, 'Bob', 2), (3, 'Cid', 3)`,
  ])
  opened.push(table.server)
  const { undoEdit } = await import('./undo-edit')
  const undo = () => undoEdit(table.tab().id)
  const redo = () => undoEdit(table.tab().id, 'redo')
  return { ...table, undo, redo }
}

test('each staged change is undone and done again by itself, whatever else happens to the rows', async () => {
  const { server, store, tab, edits, edit, column, loaded, undo, redo } = await open()
  const { asOneStep } = await import('./edit-steps')
  const newRow = () => edits().find(({ kind }) => kind === 'insert')!.id
  const changes: (() => unknown)[] = [
    () => edit(0, 'name', 'first'),
    () => edit(0, 'name', 'second'),
    () => edit(0, 'name', 'Ann'), // as loaded, so nothing is staged
    () => edit(1, 'name', null),
    () => store().deleteRows([0, 1]),
    () => store().duplicateRow(2),
    () => store().updatePendingInsert(newRow(), 'id', '4'),
    () => store().discardPendingEdit(newRow()),
    () =>
      asOneStep(() => {
        // These three actions count as one step, so a single undo has to take back both new rows,
        // the cell and the pasted name.
        store().insertRows([{ id: '5' }, { id: '6' }])
        store().updateCells([{ rowIndex: 2, columnIndex: column('n'), value: '33' }])
        store().updatePendingInsert(newRow(), 'name', 'pasted')
      }),
  ]
  // Begins with the list before any change, so nine changes give ten lists. Undo must meet all but
  // the last, newest first, and redo all but the first.
  const held = [edits()]
  for (const change of changes) {
    await change()
    held.push(edits())
  }
  // Sorting loads the rows anew, and the edit in a second tab must neither be undone from the
  // first nor disturb its steps.
  store().setSort(column('name'))
  await loaded()
  const first = tab().id
  await store().openTable(server.schema, 't', { newTab: true })
  await loaded()
  edit(0, 'name', 'in another tab')
  const second = tab().id
  store().setActiveTab(first)

  for (const expected of held.slice(0, -1).reverse()) {
    expect(undo()).toBe(true)
    expect(edits()).toEqual(expected)
  }
  expect(undo()).toBe(false)
  for (const expected of held.slice(1)) {
    expect(redo()).toBe(true)
    expect(edits()).toEqual(expected)
  }
  expect(undo()).toBe(true)
  // A new edit after an undo ends the redo.
  edit(2, 'name', 'something new')
  expect(redo()).toBe(false)
  expect(store().pendingEditsByTab.get(second)).toMatchObject([{ newValue: 'in another tab' }])
})

test('what is saved or discarded does not come back, what was refused can be undone', async () => {
  const { server, bridge, store, edits, edit, commit, undo, redo } = await open('postgres')
  edit(0, 'name', 'good')
  // 100 breaks CHECK (n < 100), so the commit is refused and both edits stay staged. Undo then
  // takes back only the newer one.
  edit(1, 'n', '100')
  expect(await commit()).toContain('check')
  expect(undo()).toBe(true)
  expect(edits()).toMatchObject([{ newValue: 'good' }])

  const send = bridge.answers['query.commitEditBatch'] as (request: never) => unknown
  // Wraps the answer to act while the commit is under way, when undo must refuse and a discard no
  // longer stops the saving.
  bridge.answers['query.commitEditBatch'] = async (request: never) => {
    expect(undo()).toBe(false)
    store().discardPendingEdit(edits()[0]!.id) // too late
    return send(request)
  }
  expect(await commit()).toBeUndefined()
  expect([undo(), redo(), edits()]).toEqual([false, false, []])
  expect(await server.elsewhere('SELECT name FROM t WHERE id = 1')).toEqual(['good'])

  edit(1, 'name', 'discarded')
  store().revertPendingEdits()
  expect([undo(), redo()]).toEqual([false, false])

  bridge.answers['query.commitEditBatch'] = send
  edit(1, 'name', 'in doubt')
  server.loseNextCommit!()
  expect(await commit()).toContain('may or may not have been saved')
  expect(undo()).toBe(false)
})

test('a step does not outlive its tab or connection, nor the names that it uses', async () => {
  const { server, store, tab, edit, undo, redo } = await open()
  edit(0, 'name', 'earlier')
  undo()
  // Steps hold the generation in which they were made, so one higher is enough to refuse them.
  const connectionGen = store().connectionGen + 1
  store().handleConnectionRecovered({
    serverVersion: '18.0',
    engine: 'sqlite',
    connectionGen,
    attempts: 1,
  })
  expect(redo()).toBe(false)

  const { followColumns } = await import('../../structure/follow-columns')
  edit(0, 'name', 'old column')
  undo()
  followColumns(server.schema, 't', { renamed: new Map([['name', 'title']]) })
  expect(redo()).toBe(false)

  const { lastStep } = await import('./edit-steps')
  // `first` is declared on the next line, which works because steps() is called only later.
  const steps = () => [lastStep(first, 'undo'), lastStep(first, 'redo')]
  const first = tab().id
  edit(0, 'name', 'kept')
  edit(0, 'name', 'undone')
  undo()
  // 'kept' can still be undone and 'undone' can be redone, so both ways hold a step before the tab
  // closes.
  expect(steps()).toEqual([expect.anything(), expect.anything()])
  store().closeTab(first)
  expect(steps()).toEqual([undefined, undefined])
})
