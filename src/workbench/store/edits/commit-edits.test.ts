import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { openTable, type TableEngine } from '../../../../tests/support/table-server'

const opened: { close(): unknown }[] = []
afterEach(async () => {
  for (const server of opened.splice(0)) await server.close()
  vi.unstubAllGlobals()
})

async function open(engine: TableEngine, ...create: string[]) {
  const table = await openTable(engine, create)
  opened.push(table.server)
  return table
}

const engines: TableEngine[] = ['postgres', 'mysql', 'sqlite']

// A column's type, its first value in SQL, and the text that the user types over it.
const typed: Record<TableEngine, [type: string, before: string, after: string][]> = {
  postgres: [
    ['text', `'one'`, `it's\n\\two\\ ü`],
    ['bytea', `'\\x00ff'`, '\\xff00'],
    ['jsonb', `'{"n": 1}'`, '{"n": 9007199254740993, "long": 0.12345678901234567890}'],
    ['json', `'{"n": 9007199254740993}'`, '{"n" :  9007199254740995}'],
    ['jsonb', `'null'`, '"12"'],
    ['jsonb', `'"123"'`, '123'],
    ['jsonb', `'[1.10]'`, '[1.1]'],
    ['jsonb', `'[1.1]'`, '[1.10]'],
    ['json', `'1e400'`, 'null'],
    ['text[]', `'{a,NULL}'`, '{"a b",NULL,"\\"q\\""}'],
    ['numeric', '1.50', '12345678901234567890.123456789'],
    ['bigint', '9007199254740993', '-9007199254740995'],
    ['timestamptz', `'2024-01-02 03:04:05.678901+00'`, '2025-02-03 04:05:06.789012+00'],
    ['interval', `'1 day'`, '2 days 00:00:01.5'],
    ['float8', '0.1', '0.30000000000000004'],
  ],
  mysql: [
    ['text', `'one'`, `it's\n\\two\\ ü`],
    ['varbinary(9)', `X'00ff'`, '\\xff00'],
    ['blob', `X'00'`, '\\x5c783030'],
    ['bit(9)', `b'1'`, '\\x0101'],
    ['json', `'{"n": 1}'`, '{"n": 9007199254740993}'],
    ['decimal(40,9)', '1.5', '12345678901234567890.123456789'],
    ['bigint unsigned', '1', '18446744073709551615'],
    ['datetime(6)', `'2024-01-02 03:04:05.678901'`, '2025-02-03 04:05:06.789012'],
  ],
  sqlite: [
    ['TEXT', `'one'`, `it's\n\\two\\ ü`],
    ['TEXT', `'plain'`, '\\x00ff'], // only looks like bytes
    ['BLOB', `X'00ff'`, '\\xff00'],
    ['JSON', `'a'`, '"a"'],
    ['VECTOR(2)', `'[0,0]'`, '[1,2]'],
    ['INTEGER', '1', '9007199254740993'],
    ['REAL', '0.1', '0.25'],
  ],
}

test.each(engines)('%s stores every value as it was typed, and copies it so', async (engine) => {
  const columns = typed[engine]
  const { server, store, commit, edits, column } = await open(
    engine,
    `CREATE TABLE t (id int PRIMARY KEY, ${columns.map(([type], n) => `c${n} ${type}`).join(', ')})`,
    `INSERT INTO t VALUES (1, ${columns.map(([, before]) => before).join(', ')})`,
  )
  const cells = columns.map(([, , value], n) => ({
    rowIndex: 0,
    columnIndex: column(`c${n}`),
    value,
  }))
  expect(store().updateCells(cells)).toEqual({ queued: cells.length, unchanged: 0, skipped: 0 })
  expect(await commit()).toBeUndefined()
  expect(edits()).toEqual([])

  await store().duplicateRow(0)
  store().updatePendingInsert(edits()[0]!.id, 'id', '2')
  expect(await commit()).toBeUndefined()
  for (const [n, [type, , after]] of columns.entries()) {
    const isBytes = /binary|blob|^bit/i.test(type)
    const text = isBytes ? `c${n}` : `CAST(c${n} AS ${engine === 'mysql' ? 'char' : 'text'})`
    const stored = await server.elsewhere(`SELECT ${text} FROM t ORDER BY id`)
    expect(stored, type).toEqual([after, after])
  }
})

test('a number in a column of bits is that number, and not the character of its digit', async () => {
  const { server, store, commit, column } = await open(
    'mysql',
    'CREATE TABLE t (id int PRIMARY KEY, flag bit(1), flags bit(9))',
    `INSERT INTO t VALUES (1, b'0', b'0')`,
  )
  store().updateCell(0, column('flags'), '5')
  store().insertRows([{ id: '2', flag: '1', flags: '257' }])
  expect(await commit()).toBeUndefined()
  const numbers = `SELECT concat(flag + 0, ' ', flags + 0) FROM t ORDER BY id`
  expect(await server.elsewhere(numbers)).toEqual(['0 5', '1 257'])
})

// Values whose text in the grid does not say all about them, and how the server tells them apart.
const tricky: Record<
  TableEngine,
  { told: (column: string) => string; values: [type: string, sql: string][] }
> = {
  postgres: {
    told: (column) => `${column}::text`,
    values: [
      ['document', `'{"a": 1.10,  "b":2}'`],
      ['json', `'["\\u0000"]'`],
      ['float8', `'-0'`],
      ['regclass', `'pg_class'`],
      ['bpchar', `'a  '`],
    ],
  },
  mysql: {
    told: (column) => `${column} + 0e0`,
    values: [
      ['float', '0.123456789'],
      ['float', '16777216'],
      ['year', '0'],
    ],
  },
  sqlite: {
    told: (column) => `quote(${column})`,
    values: [
      ['', `'5'`],
      ['', '5.0'],
      ['', '9223372036854775807'],
      ['', `'\\x00'`],
      ['TEXT', `X'00ff'`],
      ['REAL', '-1e999'],
      ['JSON', `'"x"'`],
      ['JSON', `'no document'`],
      ['JSONB', `jsonb('{"a":1}')`],
    ],
  },
}

test.each(engines)(
  '%s copies a row exactly, and deletes it without a false conflict',
  async (engine) => {
    const { told, values } = tricky[engine]
    const { server, store, commit, edits } = await open(
      engine,
      ...(engine === 'postgres' ? ['CREATE DOMAIN document AS json'] : []),
      `CREATE TABLE t (id int PRIMARY KEY, ${values.map(([type], n) => `c${n} ${type}`).join(', ')})`,
      `INSERT INTO t VALUES (1, ${values.map(([, sql]) => sql).join(', ')})`,
    )
    const stored = () =>
      Promise.all(values.map((_, n) => server.elsewhere(`SELECT ${told(`c${n}`)} FROM t`)))
    const before = await stored()
    await store().duplicateRow(0)
    store().updatePendingInsert(edits()[0]!.id, 'id', '2')
    store().deleteRow(0)
    expect(await commit()).toBeUndefined()
    expect(await server.elsewhere('SELECT id FROM t')).toEqual([2])
    expect(await stored()).toEqual(before)
  },
)

test.each(engines)(
  '%s shows what another client changed, and overwrites nothing',
  async (engine) => {
    const { server, store, edit, edits, commit } = await open(
      engine,
      'CREATE TABLE t (id int PRIMARY KEY, name varchar(20), note varchar(20))',
      `INSERT INTO t VALUES (1, 'a', 'x'), (2, 'b', 'x'), (3, 'c', 'x'), (4, 'd', 'x')`,
    )
    edit(0, 'name', 'mine')
    edit(1, 'name', 'mine')
    store().deleteRow(2)
    edit(3, 'name', 'mine')
    await server.elsewhere(`UPDATE t SET name = 'theirs' WHERE id = 1`)
    await server.elsewhere('DELETE FROM t WHERE id = 2')
    await server.elsewhere(`UPDATE t SET note = 'y' WHERE id IN (3, 4)`)

    expect(await commit()).toBe(
      '2 rows were changed by someone else; 1 row was deleted. Review them to continue.',
    )
    expect(store().txnState).toBe('none')
    const item = (label: string) =>
      store().editConflicts!.items.find(({ rowLabel }) => rowLabel === label)!
    expect(item('id=1')).toMatchObject({
      kind: 'changed',
      columns: [
        { column: 'name', original: 'a', theirs: 'theirs', mine: 'mine', changedByOther: true },
      ],
    })
    expect(item('id=2').kind).toBe('gone')
    expect(item('id=3').columns).toMatchObject([{ column: 'note', original: 'x', theirs: 'y' }])

    store().resolveEditConflict(item('id=1').id, 'mine')
    store().resolveEditConflict(item('id=2').id, 'theirs')
    store().resolveEditConflict(item('id=3').id, 'mine')
    expect(store()).toMatchObject({ editConflicts: null, editConflictsOpen: false })
    expect(edits()).toHaveLength(3)
    expect(await commit()).toBeUndefined()
    const stored = await server.elsewhere(`SELECT name FROM t ORDER BY id`)
    expect(stored).toEqual(['mine', 'mine']) // the fourth row's other column was nobody's conflict
  },
)

test.each<[TableEngine, string, string]>([
  ['postgres', 'bytea', `'\\x00ff'`],
  ['mysql', 'binary(2)', `X'00ff'`],
  ['mysql', 'bit(9)', `b'101'`],
  ['sqlite', 'BLOB', `X'00ff'`],
  ['sqlite', '', '5'],
])('%s finds rows by a key with a %s, and a key may move', async (engine, type, key) => {
  const { server, store, edit, commit } = await open(
    engine,
    `CREATE TABLE t (part ${type} NOT NULL, id bigint NOT NULL, name varchar(9), PRIMARY KEY (part, id))`,
    `INSERT INTO t VALUES (${key}, 9007199254740992, 'a'), (${key}, 9007199254740993, 'b')`,
  )
  edit(1, 'name', 'c')
  edit(1, 'id', '7')
  store().deleteRow(0)
  const [part] = await server.elsewhere('SELECT part FROM t')
  store().insertRows([{ part: String(part), id: '9007199254740992', name: 'new' }])
  expect(await commit()).toBeUndefined()
  expect(await server.elsewhere('SELECT name FROM t ORDER BY id')).toEqual(['c', 'new'])
  expect(await server.elsewhere('SELECT DISTINCT part FROM t')).toEqual([part])

  store().insertRows([{ part: String(part), id: '7', name: 'twice' }, {}])
  expect(await commit()).toBe('1 new row uses a key that already exists. Review them to continue.')
  const [taken] = store().editConflicts!.items
  expect(taken!.message).toMatch(
    /^(?:Duplicate entry .* for key 'PRIMARY'|duplicate key .*|UNIQUE .*)$/,
  )
})

test('copied and pasted rows get their own key and computed values', async () => {
  const { server, store, edit, commit } = await open(
    'postgres',
    `CREATE TABLE t (id int GENERATED ALWAYS AS IDENTITY PRIMARY KEY, a int,
       twice int GENERATED ALWAYS AS (a * 2) STORED)`,
    'INSERT INTO t (a) VALUES (4)',
  )
  await store().duplicateRow(0)
  store().insertRows([{ id: '1', a: '5', twice: '8' }])
  expect(() => edit(0, 'twice', '9')).toThrow('the server sets')
  expect(await commit()).toBeUndefined()
  const stored = await server.elsewhere(`SELECT concat_ws(' ', id, a, twice) FROM t ORDER BY id`)
  expect(stored).toEqual(['1 4 8', '2 4 8', '3 5 10'])
})

test('a copy is there at once, and is saved whole with what was staged by then', async () => {
  const { server, store, loaded, edit, edits } = await open(
    'postgres',
    'CREATE TABLE t (id int GENERATED ALWAYS AS IDENTITY PRIMARY KEY, a int, hidden int)',
    'INSERT INTO t (a, hidden) VALUES (4, 7)',
  )
  store().toggleColumnHidden('hidden')
  await loaded()
  const copying = store().duplicateRow(0)
  const [copy] = edits()
  if (copy?.kind !== 'insert') throw new Error('There is no copy yet.')
  store().insertRows([copy.values], copy.copied) // a copy of the copy, which lacks the same
  store().updatePendingInsert(copy.id, 'a', '5')
  const saving = store().commitPendingEdits()
  edit(0, 'a', '9')
  await Promise.all([copying, saving])
  const stored = await server.elsewhere(`SELECT concat_ws(' ', id, a, hidden) FROM t ORDER BY id`)
  expect(stored).toEqual(['1 4 7', '2 5 7', '3 4 7'])
  expect(edits()).toMatchObject([{ column: 'a', newValue: '9' }])
})

test('the selected cell stays selected after a commit, and no other row takes its place', async () => {
  const { server, store, tab, loaded, edit, commit } = await open(
    'sqlite',
    'CREATE TABLE t (id int PRIMARY KEY, n int)',
    'INSERT INTO t VALUES (1, 1), (2, 2), (3, 3)',
  )
  const cell = { row: 1, col: 1 }
  store().setSelectedCell(cell)
  edit(1, 'n', '20')
  await commit()
  expect(tab().selectedCell).toEqual(cell)
  store().deleteRow(0)
  await commit()
  expect(tab().selectedCell).toEqual(cell) // the deleted row is still shown
  store().refreshTable()
  await loaded()
  expect(tab().selectedCell).toEqual({ ...cell, row: 0 })
  await server.elsewhere('DELETE FROM t WHERE id = 2')
  store().refreshTable()
  await loaded()
  expect(tab().selectedCell).toBeNull()
})

test('a refused value is named, marks its edits and leaves all of them staged', async () => {
  const { server, edit, edits, store, tab, commit } = await open(
    'postgres',
    'CREATE TABLE t (id int PRIMARY KEY, n int)',
    'INSERT INTO t VALUES (1, 1), (2, 2)',
  )
  edit(0, 'n', '10')
  edit(1, 'n', 'ten')
  expect(await commit()).toMatch(/^Edit 2 of 2 .*"ten".*Nothing was saved\.$/)
  expect(store().pendingEditsErrors.get(tab().id)?.editIds).toEqual([edits()[1]!.id])
  expect(edits()).toHaveLength(2)
  expect(await server.elsewhere('SELECT n FROM t ORDER BY id')).toEqual([1, 2])
})

test.each<[TableEngine, string]>([
  ['postgres', 'GENERATED BY DEFAULT AS IDENTITY'],
  ['mysql', 'AUTO_INCREMENT'],
])('%s: after a commit without an answer, each change is saved once', async (engine, counter) => {
  const { server, store, edit, edits, commit } = await open(
    engine,
    `CREATE TABLE t (id int ${counter} PRIMARY KEY, name text)`,
    `INSERT INTO t VALUES (50, 'old')`,
  )
  const recover = async () => {
    const connectionGen = await server.reconnect()
    const recovered = { serverVersion: '18.0', engine, attempts: 1 } as const
    store().handleConnectionRecovered({ ...recovered, connectionGen })
  }
  store().insertRows([{ id: '100', name: 'known key' }, { name: 'made by the server' }])
  edit(0, 'name', 'changed')
  server.loseNextCommit!()
  expect(await commit()).toContain('may or may not have been saved')
  expect(edits()).toHaveLength(3)
  await vi.waitFor(async () => expect(await server.elsewhere('SELECT id FROM t')).toHaveLength(3))

  await recover()
  expect(await commit()).toMatch(/may already be saved.*; 1 new row uses a key/)
  const [known, made] = store().editConflicts!.items
  expect([known!.kind, made!.kind]).toEqual(['duplicate', 'maybe-saved'])
  store().resolveEditConflict(known!.id, 'theirs')
  // The user has looked, and wants it once more.
  store().resolveEditConflict(made!.id, 'mine')
  expect(await commit()).toBeUndefined() // nobody else has changed the old row
  expect(await server.elsewhere('SELECT name FROM t')).toHaveLength(4)
})

test('the review of an earlier commit does not speak for one whose outcome is unknown', async () => {
  const { server, store, edit, commit } = await open(
    'postgres',
    'CREATE TABLE t (id int PRIMARY KEY, n int)',
    'INSERT INTO t VALUES (1, 1)',
  )
  edit(0, 'n', 'connection terminated') // the server repeats it, and is still there
  expect(await commit()).toContain('Nothing was saved.')
  edit(0, 'n', '2')
  await server.elsewhere('UPDATE t SET n = 3')
  expect(await commit()).toContain('changed by someone else')
  await server.elsewhere('UPDATE t SET n = 1')
  server.loseNextCommit!()
  expect(await commit()).toContain('may or may not have been saved')
  expect(store().editConflicts).toBeNull()
})

test('what is typed while a commit runs is kept, on top of what was saved', async () => {
  const { server, bridge, store, edit, edits, commit } = await open(
    'postgres',
    'CREATE TABLE t (id int PRIMARY KEY, a text, b text)',
    `INSERT INTO t VALUES (1, 'a', 'b')`,
  )
  edit(0, 'id', '2')
  edit(0, 'a', 'sent')
  edit(0, 'b', 'sent')
  store().insertRows([{ id: '3', a: 'sent' }])
  const send = bridge.answers['query.commitEditBatch'] as (request: never) => unknown
  bridge.answers['query.commitEditBatch'] = async (request: never) => {
    edit(0, 'a', 'typed meanwhile')
    edit(0, 'b', 'b') // back to what was loaded
    store().updatePendingInsert(edits().find(({ kind }) => kind === 'insert')!.id, 'a', 'later')
    return send(request)
  }
  expect(await commit()).toBeUndefined()
  expect(edits()).toHaveLength(3)
  bridge.answers['query.commitEditBatch'] = send
  expect(await commit()).toBeUndefined()
  expect(edits()).toEqual([])
  const stored = await server.elsewhere(`SELECT concat_ws(' ', id, a, b) FROM t ORDER BY id`)
  expect(stored).toEqual(['2 typed meanwhile b', '3 later'])
})

test('a commit that is asked for during another one waits, and saves what was staged then', async () => {
  const { server, store, bridge, tab, edit, edits, loaded } = await open(
    'postgres',
    'CREATE TABLE t (id int PRIMARY KEY, n int)',
    'CREATE TABLE u (id int PRIMARY KEY, n int)',
    'INSERT INTO t VALUES (1, 1), (2, 2)',
    'INSERT INTO u VALUES (1, 1), (2, 2)',
  )
  const send = bridge.answers['query.commitEditBatch'] as (request: never) => unknown
  /** Keeps commits on their way until the returned function is called. */
  const holdCommits = () => {
    let release = () => {}
    const held = new Promise<void>((resolve) => (release = resolve))
    bridge.answers['query.commitEditBatch'] = (request: never) => held.then(() => send(request))
    return release
  }
  const commit = () =>
    store()
      .commitPendingEdits()
      .catch(() => {})
  const stored = (table: string) => server.elsewhere(`SELECT n FROM ${table} ORDER BY id`)
  const t = tab().id
  await store().openTable('public', 'u', { newTab: true })
  await loaded()
  const u = tab().id
  store().setActiveTab(t)

  let release = holdCommits()
  edit(0, 'n', '10')
  store().insertRows([{ id: '3', n: '3' }])
  const commits = [commit(), commit()] // an impatient second press adds no second row
  edit(0, 'n', '11')
  commits.push(commit())
  store().updatePendingInsert(edits()[1]!.id, 'n', '30')
  commits.push(commit())
  edit(0, 'n', '12')
  store().setActiveTab(u)
  edit(0, 'n', '10')
  commits.push(commit())
  store().deleteRow(1)
  release()
  await Promise.all(commits)
  expect(bridge.calls.filter(({ name }) => name === 'query.commitEditBatch')).toHaveLength(3)
  expect(await stored('t')).toEqual([11, 2, 30])
  expect(await stored('u')).toEqual([10, 2])
  expect(edits()).toMatchObject([{ kind: 'delete' }])
  expect(store().pendingEditsByTab.get(t)).toMatchObject([{ oldValue: '11', newValue: '12' }])

  // The first fails, which is told, and the other is saved all the same.
  release = holdCommits()
  await server.elsewhere('UPDATE t SET n = 0')
  const failing = store().commitPendingEdits({ tabId: t })
  const saving = commit()
  release()
  await Promise.all([failing, saving])
  expect(await stored('u')).toEqual([10])
  expect(store().editConflicts).toMatchObject({ tabId: t, items: [{ rowLabel: 'id=1' }] })
  const { useUpdateToasts } = await import('../use-update-toasts')
  expect(useUpdateToasts.getState().toasts).toMatchObject([{ title: 'Not saved: t' }])

  // One that waits can be cancelled, and the one that runs goes on.
  await loaded() // or the cancel would stop the reading after the save
  store().resolveEditConflict(store().editConflicts!.items[0]!.id, 'mine')
  release = holdCommits()
  const running = store().commitPendingEdits({ tabId: t })
  edit(0, 'n', '13')
  const cancelled = commit()
  void store().cancelQuery()
  expect(store().committingTabs).toEqual([t])
  release()
  await Promise.all([running, cancelled])
  expect(await stored('t')).toEqual([12, 0, 0])
  expect(await stored('u')).toEqual([10])
  expect(edits()).toHaveLength(1)

  // A rollback would take back what was to be saved before the transaction. Each table says why it is not saved.
  store().setActiveTab(t)
  edit(1, 'n', 'none')
  release = holdCommits()
  const refused = commit()
  const waiting = store().commitPendingEdits({ tabId: u })
  delete bridge.answers['txn.begin']
  await vi.waitFor(() => expect(bridge.calls.at(-1)?.name).toBe('query.commitEditBatch'))
  void store().beginTxn()
  release()
  await refused
  ;(await bridge.held('txn.begin')).answer('active')
  await expect(waiting).rejects.toThrow('A transaction began')
  expect(await stored('u')).toEqual([10])
  expect([...store().pendingEditsErrors.keys()]).toEqual([t, u])
})

test('whoever presses save again and again still gets to see a conflict', async () => {
  const { server, store, bridge, edit, commit } = await open(
    'postgres',
    'CREATE TABLE t (id int PRIMARY KEY, n int)',
    'INSERT INTO t VALUES (1, 1), (2, 2)',
  )
  await server.elsewhere('UPDATE t SET n = 9 WHERE id = 1')
  edit(0, 'n', '10')
  const send = bridge.answers['query.commitEditBatch'] as (request: never) => unknown
  let impatient: Promise<unknown> | undefined
  bridge.answers['query.commitEditBatch'] = (request: never) => {
    edit(1, 'n', '20')
    impatient ??= commit()
    return send(request)
  }
  await commit()
  await impatient
  expect(bridge.calls.filter(({ name }) => name === 'query.commitEditBatch')).toHaveLength(2)
  expect(store().editConflicts).toMatchObject({ items: [{ rowLabel: 'id=1' }] })
})

test.each(engines)(
  '%s: a row is edited as it is now, after a conflict and after a save',
  async (engine) => {
    const { server, bridge, store, edits, edit, commit, tab, loaded } = await open(
      engine,
      'CREATE TABLE t (id int PRIMARY KEY, a varchar(20), b int)',
      `INSERT INTO t VALUES (1, 'old', 1), (2, 'old', 1)`,
    )
    const read = bridge.answers['query.run'] as (sql: string, params?: unknown[]) => unknown
    /** Keeps the pages that are asked for from arriving until the returned function is called. */
    const holdPages = () => {
      let release = () => {}
      const released = new Promise<void>((resolve) => (release = resolve))
      bridge.answers['query.run'] = async (sql: string, params?: unknown[]) => {
        const answer = await read(sql, params)
        if (/LIMIT/i.test(sql) && /ORDER BY/i.test(sql)) await released
        return answer
      }
      return async () => {
        bridge.answers['query.run'] = read
        release()
        await loaded()
      }
    }
    const isHeld = () => expect(tab().queryRunState).toBe('running')

    let showPages = holdPages()
    edit(0, 'a', 'mine')
    await server.elsewhere(`UPDATE t SET a = 'theirs', b = 2`)
    await store()
      .commitPendingEdits()
      .catch(() => {})
    expect(store().editConflicts?.items).toHaveLength(1)
    store().revertPendingEdits()
    isHeld()
    edit(0, 'a', 'mine after all')
    edit(0, 'b', '3')
    const saved = store().commitPendingEdits() // once the page that is held has come
    void showPages()
    showPages = holdPages()
    await saved
    expect(store().editConflicts).toBeNull()

    // Now the row shows what was typed. What is staged on it is compared with the page that follows.
    isHeld()
    edit(0, 'a', 'mine again')
    await showPages()
    expect(edits()).toMatchObject([{ oldValue: 'mine after all' }])
    await server.elsewhere(`UPDATE t SET a = 'theirs again' WHERE id = 1`)
    expect(await commit()).toContain('changed by someone else')
    showPages = holdPages()
    store().resolveEditConflict(store().editConflicts!.items[0]!.id, 'mine')
    await showPages()
    expect(await commit()).toBeUndefined()
    expect(await server.elsewhere('SELECT a FROM t ORDER BY id')).toEqual(['mine again', 'theirs'])
  },
)

test.each(engines)(
  '%s: what a job makes of a saved cell at once is not overwritten unseen',
  async (engine) => {
    const { server, store, edit, commit, tab, bridge } = await open(
      engine,
      'CREATE TABLE t (id int PRIMARY KEY, state varchar(20), b int)',
      `INSERT INTO t VALUES (1, 'new', 1)`,
    )
    await server.elsewhere('UPDATE t SET b = 2')
    const readOn = holdReads(bridge)
    edit(0, 'state', 'paid')
    await store().commitPendingEdits()
    expect(tab().queryResult!.rows).toEqual([[1, 'paid', 2]]) // with what others had changed before
    await server.elsewhere(`UPDATE t SET state = 'in delivery'`)
    edit(0, 'state', 'refunded')
    readOn()
    expect(await commit()).toContain('changed by someone else')
    expect(await server.elsewhere('SELECT state FROM t')).toEqual(['in delivery'])
  },
)

// What the user types, and the server writes in its own way.
const rewritten: Record<TableEngine, [type: string, typed: string][]> = {
  postgres: [
    ['numeric(9,2)', '1.5'],
    ['char(5)', 'a'],
    ['timestamptz', '2026-01-02 03:04 Asia/Tokyo'],
    ['int[]', '{ 1,2 }'],
    ['jsonb', '{"b":1,   "a":[1.10]}'],
    ['interval', '26 hours'],
    ['bytea', 'abc'],
    ['boolean', 'yes'],
    ['float4', '0.10'],
    ['daterange', '[2026-01-01,2026-01-31]'],
    ['text GENERATED ALWAYS AS (c1 || c7) STORED', ''],
  ],
  mysql: [
    ['decimal(9,2)', '1.5'],
    ['int(5) ZEROFILL', '7'],
    ['timestamp(3) NULL', '2026-1-2 3:04'],
    ['json', '{"b":1,   "a":[1.10]}'],
    ['varbinary(9)', 'abc'],
    ['bit(9)', '5'],
    ["enum('small','Large')", 'large'],
    ['float(7,3)', '0.5'],
    ['year', '26'],
    ['point', '\\x00000000010100000000000000000000400000000000000840'],
    ['varchar(20) AS (concat(c0, c6))', ''],
  ],
  sqlite: [
    ['REAL', '1.50'],
    ['INTEGER', '7.0'],
    ['NUMERIC', '1e3'],
    ['BLOB', '\\x00ff'],
    ['TEXT AS (c0 || c1)', ''],
  ],
}

test.each(engines)(
  '%s: a saved row shows what a read page shows, and can be edited again at once',
  async (engine) => {
    const columns = rewritten[engine]
    const typed = columns.flatMap(([, value], n) => (value ? [[`c${n}`, value] as const] : []))
    const { server, store, tab, edit, commit, bridge, loaded } = await open(
      engine,
      `CREATE TABLE t (id int PRIMARY KEY, ${columns.map(([type], n) => `c${n} ${type}`).join(', ')})`,
      'INSERT INTO t (id) VALUES (1)',
    )
    if (engine === 'postgres') {
      await server.run(`SET datestyle = 'German'`)
      await server.run(`SET bytea_output = 'escape'`)
    }
    const readOn = holdReads(bridge)
    for (const [column, value] of typed) edit(0, column, value)
    store().insertRows([{ id: '2', ...Object.fromEntries(typed) }])
    await store().commitPendingEdits()
    const { rows } = tab().queryResult!
    for (const row of [0, 1]) for (const [column] of typed) edit(row, column, null)
    readOn()
    expect((await loaded()).rows).toEqual(rows)
    expect(await commit()).toBeUndefined()
  },
)

test.each(engines)(
  '%s: a key that stands for another record by now takes no edit of an old page',
  async (engine) => {
    const { server, store, edit, commit, loaded } = await open(
      engine,
      'CREATE TABLE t (id int PRIMARY KEY, name varchar(9), note varchar(20), seen int)',
      `INSERT INTO t VALUES (1, 'Ann', NULL, 0), (2, 'Bob', NULL, 0)`,
    )
    const refill = async (...names: string[]) => {
      await server.elsewhere('DELETE FROM t')
      const rows = names.map((name, n) => `(${n + 1}, '${name}', NULL, 0)`)
      await server.elsewhere(`INSERT INTO t VALUES ${rows.join()}`)
    }
    const notes = () => server.elsewhere(`SELECT name FROM t WHERE note = 'for Ann'`)

    edit(0, 'note', 'for Ann')
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 61 * 60_000 })
    onTestFinished(() => void vi.useRealTimers())
    await refill('Bob', 'Ann')
    expect(await commit()).toContain('1 row was changed by someone else')
    expect(store().editConflicts!.items[0]!.columns).toMatchObject([
      { column: 'note', mine: 'for Ann', changedByOther: false },
      { column: 'name', original: 'Ann', theirs: 'Bob' },
    ])
    store().revertPendingEdits()

    store().refreshTable()
    await loaded()
    const connectionGen = await server.reconnect()
    const recovered = { serverVersion: '18.0', engine, attempts: 1 } as const
    store().handleConnectionRecovered({ ...recovered, connectionGen })
    edit(1, 'note', 'for Ann')
    await refill('Ann', 'Bob')
    expect(await commit()).toContain('1 row was changed by someone else')
    expect(await notes()).toEqual([])

    // Whoever wants it all the same isn't asked again, although the application goes on writing.
    store().resolveEditConflict(store().editConflicts!.items[0]!.id, 'mine')
    await server.elsewhere(`UPDATE t SET name = 'Cid' WHERE id = 2`)
    expect(await commit()).toBeUndefined()
    expect(await notes()).toEqual(['Cid'])
    edit(0, 'note', 'for Ann')
    await server.elsewhere('UPDATE t SET seen = seen + 1')
    expect(await commit()).toBeUndefined() // the page is new by now, and its other columns are free
  },
)

test.each(engines)(
  '%s: rows that an application keeps touching are deleted once the user insists',
  async (engine) => {
    const { server, store, commit } = await open(
      engine,
      'CREATE TABLE t (id int PRIMARY KEY, name varchar(9), seen int, at int)',
      `INSERT INTO t VALUES (1, 'Ann', 0, 0), (2, 'Bob', 0, 0)`,
    )
    const insist = () => {
      for (const { id } of store().editConflicts!.items) store().resolveEditConflict(id, 'mine')
    }
    store().deleteRows([0, 1])
    await server.elsewhere('UPDATE t SET seen = seen + 1')
    expect(await commit()).toContain('2 rows were changed')
    insist()
    await server.elsewhere('UPDATE t SET seen = seen + 1, at = 1 WHERE id = 1')
    expect(await commit()).toContain('1 row was changed')
    expect(store().editConflicts!.items[0]!.columns).toMatchObject([{ column: 'at' }])
    insist()
    await server.elsewhere('UPDATE t SET seen = seen + 1, at = at + 1')
    expect(await commit()).toContain('1 row was changed') // nobody has seen that Bob's time changes
    insist()
    await server.elsewhere('UPDATE t SET seen = seen + 1, at = at + 1')
    expect(await commit()).toBeUndefined()
    expect(await server.elsewhere('SELECT id FROM t')).toEqual([])
  },
)

/** Keeps all reads from their answers until the returned function is called. */
function holdReads({ answers }: Awaited<ReturnType<typeof open>>['bridge']): () => void {
  const read = answers['query.run'] as (sql: string, params?: unknown[]) => unknown
  let readOn = () => {}
  const isHeld = new Promise<void>((resolve) => (readOn = resolve))
  answers['query.run'] = (sql: string, params?: unknown[]) => isHeld.then(() => read(sql, params))
  return readOn
}
