// On a distant server every way there and back is felt, and the rows of a commit stay locked for as long.

import { expect, onTestFinished, test } from 'vitest'
import { startRelay, type Relay } from '../../../tests/support/relay'
import {
  createPostgresDatabase,
  runOnPostgres,
  servers,
  type PostgresServer,
} from '../../../tests/support/servers'
import { postgresConfig } from '../../../tests/support/worker'
import { PostgresConnection } from './connection'
import { PostgresDriver } from './postgres-driver'

const ROUND_TRIP_MS = 400

/** Counts them, since the time that they take depends on what else the machine does. */
async function roundTripsOf(relay: Relay, run: () => Promise<unknown>): Promise<number> {
  const before = relay.roundTrips
  await run()
  return relay.roundTrips - before
}

async function wayTo(server: PostgresServer): Promise<Relay> {
  const relay = await startRelay(servers[server], 0, { delayMs: ROUND_TRIP_MS / 2 })
  onTestFinished(() => relay.stop())
  return relay
}

test('what needs no answer in between is sent together', async () => {
  const database = await createPostgresDatabase('postgres18')
  const rows = `SELECT n AS id, 'old' AS name FROM generate_series(1, 10) AS n`
  await runOnPostgres('postgres18', database, `CREATE TABLE items AS ${rows}`)
  const driver = new PostgresDriver()
  onTestFinished(() => driver.disconnect())
  const relay = await wayTo('postgres18')
  const { port } = relay
  await driver.connect(postgresConfig('postgres18', database, { host: '127.0.0.1', port }))
  const count = () =>
    driver.sidebandQuery('SELECT count(*) FROM items', [], { timeoutMs: 9_000, readsTables: true })
  expect(await roundTripsOf(relay, count)).toBe(1)

  const sql = 'UPDATE items SET name = $1 WHERE id = $2'
  const edits = Array.from({ length: 10 }, (_, n) => {
    const changedRows = { sql: 'SELECT 0, name FROM items WHERE id = $1', params: [n + 1] }
    return { kind: 'update' as const, sql, params: ['new', n + 1], changedRows }
  })
  const commit = () => driver.commitEditBatch(0, edits)
  expect(await roundTripsOf(relay, commit)).toBe(2)
  expect(await runOnPostgres('postgres18', database, 'SELECT DISTINCT name FROM items')).toEqual([
    { name: 'new' },
  ])
})

test('a connect waits for little but its two logins, and the structure for few answers', async () => {
  const database = await createPostgresDatabase('postgres15')
  const driver = new PostgresDriver()
  onTestFinished(() => driver.disconnect())
  const relay = await wayTo('postgres15')
  const { port } = relay
  const settings = { host: '127.0.0.1', port, ssl: true, tls: { mode: 'require' as const } }
  const config = postgresConfig('postgres15', database, { ...settings, readOnly: true })
  // On both connections, TLS takes two, the login three, and one question follows.
  expect(await roundTripsOf(relay, () => driver.connect(config))).toBe(12)
  // One for all objects, and three for the columns, which are read in a transaction.
  expect(await roundTripsOf(relay, () => driver.introspect())).toBe(4)
})

test('a cancel that takes the server a while does not end the connection', async () => {
  const limits = { idleProbeAfterMs: 15_000, probeTimeoutMs: 5_000 }
  const connection = new PostgresConnection({
    ...limits,
    closeTimeoutMs: 300,
    cancelTimeoutMs: 500,
  })
  onTestFinished(() => connection.disconnect())
  const { port } = await wayTo('postgres15')
  const settings = { host: '127.0.0.1', port, ssl: true, tls: { mode: 'require' as const } }
  await connection.connect(postgresConfig('postgres15', 'postgres', settings))
  const primary = await connection.checkOut()
  await primary.run('BEGIN')
  // For one cancel, the server interrupts its process twice, at times far enough apart to count as two.
  const running = primary.run(`DO $$ BEGIN PERFORM pg_sleep(60);
    EXCEPTION WHEN query_canceled THEN
      BEGIN PERFORM pg_sleep(5); EXCEPTION WHEN query_canceled THEN PERFORM pg_sleep(5); END;
    END $$`)
  await new Promise((resolve) => setTimeout(resolve, ROUND_TRIP_MS))
  expect(await connection.cancel('primary')).toBe(true)
  await running
  expect(connection.txnState).toBe('active')
})
