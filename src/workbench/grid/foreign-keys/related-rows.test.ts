// What a row is connected with, asked of real servers: the counts and the row shown beside a cell must agree
// with the rows that open.

import { afterEach, expect, test, vi } from 'vitest'
import { openTable, type TableEngine } from '../../../../tests/support/table-server'

const opened: { close(): unknown }[] = []
afterEach(async () => {
  for (const server of opened.splice(0)) await server.close()
  vi.unstubAllGlobals()
})

async function open(engine: TableEngine, ...create: string[]) {
  const table = await openTable(engine, create)
  opened.push(table.server)
  // Imported after `openTable` has created a new store, so that they use that one.
  const [{ incomingFks, outgoingFks }, { incomingRequestsForRow, lookupForRow }] = [
    await import('./foreign-key-group'),
    await import('./key-lookup'),
  ]
  const { store, tab, server } = table
  return {
    ...table,
    ...(await import('./incoming-counts')),
    ...(await import('./peek-row')),
    ...(await import('./follow-key')),
    ...(await import('./key-lookup')),
    async requests(rowIndex = 0) {
      const { columns, rows } = await table.loaded()
      const keys = incomingFks(store().schema?.foreignKeys, server.schema, 't')
      return incomingRequestsForRow(keys, columns, rows[rowIndex]!)
    },
    /** What the first row of the table in front refers to. */
    async reference() {
      const { columns, rows } = await table.loaded()
      const [key] = outgoingFks(store().schema?.foreignKeys, server.schema, tab().tableName!)
      const at = (name: string) => columns.findIndex((column) => column.name === name)
      const lookup = lookupForRow(key!, 'outgoing', (name) => String(rows[0]![at(name)]))
      return { key: key!, lookup: lookup! }
    },
  }
}

test.each<[TableEngine, bytes: string]>([
  ['postgres', 'bytea'],
  ['mysql', 'varbinary(9)'],
  ['sqlite', 'BLOB'],
])(
  '%s: a key of two columns, with bytes and a blank text, is followed both ways',
  async (engine, bytes) => {
    const value = (hex: string) => (engine === 'postgres' ? `'\\x${hex}'` : `X'${hex}'`)
    const table = await open(
      engine,
      `CREATE TABLE t (k ${bytes}, s varchar(9), PRIMARY KEY (k, s))`,
      `CREATE TABLE child (id int PRIMARY KEY, k ${bytes}, s varchar(9),
       FOREIGN KEY (k, s) REFERENCES t (k, s))`,
      `INSERT INTO t VALUES (${value('00ff')}, ' '), (${value('01')}, 'x')`,
      `INSERT INTO child VALUES (1, ${value('00ff')}, ' '), (2, ${value('00ff')}, ' '), (3, NULL, NULL),
       (4, ${value('01')}, 'x')`,
    )
    const [request, ...others] = await table.requests()
    expect(others).toEqual([])
    expect(await table.fetchIncomingCounts([request!])).toEqual([{ count: 2, capped: false }])

    table.openRelated(table.openArgs(request!.group.schema, 'child', request!.lookup))
    await vi.waitFor(async () => expect((await table.loaded()).rows).toHaveLength(2))
    const { key, lookup } = await table.reference()
    const peek = await table.fetchPeekRow(key.refSchema, key.refTable, lookup)
    expect(peek).toMatchObject({ status: 'ok', row: ['\\x00ff', ' '] })
  },
)

test('a table that cannot be counted spoils no other, and long counts stop', async () => {
  const { requests, fetchIncomingCounts, incomingCountText, server } = await open(
    'postgres',
    'CREATE TABLE t (id int PRIMARY KEY)',
    'CREATE TABLE many (id int, t_id int REFERENCES t)',
    'CREATE TABLE dropped (t_id int REFERENCES t)',
    'INSERT INTO t VALUES (1)',
    'INSERT INTO many SELECT i, 1 FROM generate_series(1, 1001) i',
  )
  const asked = await requests()
  await server.elsewhere('DROP TABLE dropped')
  const counts = await fetchIncomingCounts(asked)
  const byKey = new Map(asked.map(({ group }, at) => [group.key, counts[at]!]))
  expect(
    asked.map(({ group }) => [group.table, incomingCountText(byKey, group.key)]).sort(),
  ).toEqual([
    ['dropped', 'n/a'],
    ['many', '1,000+ rows'],
  ])
})

test('an answer is shown again for a while, but not to another role', async () => {
  const { requests, fetchIncomingCounts, server, store } = await open(
    'postgres',
    'CREATE TABLE t (id int PRIMARY KEY)',
    'CREATE TABLE child (t_id int REFERENCES t)',
    'INSERT INTO t VALUES (1)',
  )
  const asked = await requests()
  const count = async () => (await fetchIncomingCounts(asked))[0]?.count
  expect(await count()).toBe(0)
  await server.elsewhere('INSERT INTO child VALUES (1)')
  expect(await count()).toBe(0)
  const { useSession } = await import('../../store/use-session')
  useSession.setState({ activeRole: 'reader' })
  expect(store().activeRole).toBe('reader')
  expect(await count()).toBe(1)
})
