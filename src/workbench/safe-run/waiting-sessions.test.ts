/*
 * Runs WAITING_SQL against a real Postgres server to check that it finds sessions stuck directly
 * or through another waiter, then checks the sentences of waitingText without a database. One
 * connection holds a row, three get stuck behind it, and a fifth asks the query.
 */
import pg from 'pg'
import { afterEach, expect, test } from 'vitest'
import { createPostgresDatabase, runOnPostgres, servers } from '../../../tests/support/servers'
import { waitingText, WAITING_SQL } from './waiting-sessions'

/**
 * `splice(0)` empties the list as the clients are ended, so the hook of a later test does not end
 * them again.
 */
const clients: pg.Client[] = []
afterEach(() => Promise.all(clients.splice(0).map((client) => client.end())))

test('all who wait for a held row are counted, also those behind another that waits', async () => {
  const database = await createPostgresDatabase('postgres15')
  await runOnPostgres(
    'postgres15',
    database,
    'CREATE TABLE t (id int PRIMARY KEY, n int); INSERT INTO t VALUES (1, 0), (2, 0)',
  )
  const connect = async () => {
    const client = new pg.Client({ ...servers.postgres15, database })
    await client.connect()
    clients.push(client)
    return client
  }
  const [holder, ...others] = await Promise.all(Array.from({ length: 5 }, connect))
  const { rows } = await holder!.query<{ pid: number }>('SELECT pg_backend_pid() AS pid')
  // Asks through the fifth connection, which takes no row lock and so is free to answer. Rows come
  // as arrays because waitingText takes its input by position.
  const read = async () => {
    const question = { text: WAITING_SQL, values: [rows[0]!.pid], rowMode: 'array' }
    return (await others[3]!.query<unknown[]>(question)).rows[0]!
  }
  await holder!.query('BEGIN; UPDATE t SET n = 1 WHERE id = 1')
  expect(waitingText(await read())).toBeUndefined()
  await others[0]!.query('BEGIN; UPDATE t SET n = 2 WHERE id = 2')
  const waiting = others.slice(0, 3).map((client, index) =>
    // The last waits for a row of the first, which has to wait itself.
    client.query(`UPDATE t SET n = 3 WHERE id = ${index === 2 ? 2 : 1}`),
  )
  // The updates were sent but not awaited, so the locks may queue up a little later; hence the
  // polling.
  await expect.poll(read).toEqual([3, expect.any(Number)])
  await holder!.query('ROLLBACK')
  await waiting[0]
  // The commit frees row 2, and row 1 too, for the updates still open; without it the last line
  // would hang.
  await others[0]!.query('COMMIT')
  await Promise.all(waiting)
})

test.each([
  [[8, 25], '8 sessions wait for you, the longest for 25 s.'],
  [[1, 25], '1 session waits for you, for 25 s now.'],
  [[2, null], '2 sessions wait for you.'],
])('%j reads "%s"', (answer, text) => {
  expect(waitingText(answer)).toBe(text)
})
