// On a distant server every way there and back is felt, and the rows of a commit stay locked for as long.

import { expect, onTestFinished, test, vi } from 'vitest'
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

/**
 * Half of it is spent in each direction, so a statement reaches the server after 200 ms and its
 * answer is back after 400.
 */
const ROUND_TRIP_MS = 400

/** Counts them, since the time that they take depends on what else the machine does. */
async function roundTripsOf(relay: Relay, run: () => Promise<unknown>): Promise<number> {
  // The relay's count runs on from the login and from earlier statements, so the difference alone
  // belongs to this run.
  const before = relay.roundTrips
  await run()
  return relay.roundTrips - before
}

async function wayTo(server: PostgresServer): Promise<Relay> {
  const relay = await startRelay(servers[server], 0, { delayMs: ROUND_TRIP_MS / 2 })
  onTestFinished(() => relay.stop())
  return relay
}

test.each([false, true])('what needs no answer in between is sent together', async (readOnly) => {
  const database = await createPostgresDatabase('postgres18')
  const rows = `SELECT n AS id, 'old' AS name FROM generate_series(1, 500) AS n`
  await runOnPostgres('postgres18', database, `CREATE TABLE items AS ${rows}`)
  const driver = new PostgresDriver()
  onTestFinished(() => driver.disconnect())
  const relay = await wayTo('postgres18')
  const way = { host: '127.0.0.1', port: relay.port }
  await driver.connect(postgresConfig('postgres18', database, { ...way, readOnly }))
  await driver.sidebandQuery('SELECT 1') // waits for the second session
  const tripsOf = (run: () => Promise<unknown>) => roundTripsOf(relay, run)
  const count = () =>
    driver.sidebandQuery('SELECT count(*) FROM items', [], { timeoutMs: 9_000, readsTables: true })
  expect(await tripsOf(count)).toBe(1)
  const columns = { objects: false, columnSchemas: ['public'] }
  expect(await tripsOf(() => driver.introspect(columns))).toBe(1)
  const page = 'SELECT * FROM items ORDER BY id LIMIT 50 OFFSET 100'
  expect(await tripsOf(() => driver.query(page, [], { internal: true }))).toBe(1)
  const all = () => driver.query('SELECT id, name AS n FROM items WHERE id < 50')
  // Runs once uncounted, so that the counted run below repeats a query that the driver has already
  // seen.
  await all()
  const now = Date.now()
  // Date.now stands 70 seconds ahead without any waiting, so the names kept from the run before
  // count as old. It has to be restored before the later steps, which need the real clock.
  vi.spyOn(Date, 'now').mockReturnValue(now + 70_000)
  expect(await tripsOf(all)).toBe(2)
  vi.restoreAllMocks()
  await driver.sidebandQuery('SELECT 1') // behind what renews the names
  // What follows changes rows, which a read-only connection is there to prevent.
  if (readOnly) return

  expect(await tripsOf(() => driver.query(`UPDATE items SET name = 'a'`))).toBe(1)
  const safeRun = async () => {
    const sql = `UPDATE items SET name = 'b' WHERE id < 5`
    const { before, after } = await driver.safeRuns.start('run', {
      sql,
      connectionGen: 0,
      explain: true,
    })
    // The ids begin at 1, so `id < 5` finds rows 1 to 4, and each of them is shown as it was and
    // as it would become.
    expect([before?.length, after.length]).toEqual([4, 4])
    await driver.safeRuns.finish('run', 'commit')
  }
  expect(await tripsOf(safeRun)).toBe(6)

  // None of these edits is watched, so the edit session sends its opening statement, the ten
  // updates and the ten lookups in one go: 21 statements for one round trip. The other trip is
  // left for ending the transaction.
  const sql = 'UPDATE items SET name = $1 WHERE id = $2'
  const edits = Array.from({ length: 10 }, (_, n) => {
    const changedRows = { sql: 'SELECT 0, name FROM items WHERE id = $1', params: [n + 1] }
    return { kind: 'update' as const, sql, params: ['new', n + 1], changedRows }
  })
  const commit = () => driver.commitEditBatch(0, edits)
  expect(await tripsOf(commit)).toBe(2)
  // Read outside the driver, so it sees committed rows alone. Before the batch, rows 1 to 4 held
  // 'b' and rows 5 to 10 held 'a'; a single 'new' means that all ten edits arrived.
  expect(
    await runOnPostgres('postgres18', database, 'SELECT DISTINCT name FROM items WHERE id <= 10'),
  ).toEqual([{ name: 'new' }])
})

test('after a connect, the tables are there soon, and hold up no statement', async () => {
  const driver = new PostgresDriver()
  onTestFinished(() => driver.disconnect())
  const relay = await wayTo('postgres18')
  const way = { host: '127.0.0.1', port: relay.port }
  const config = postgresConfig('postgres18', 'postgres', { ...way, readOnly: true })
  await driver.connect(config)
  await driver.introspect({ columns: false })
  // One opens the way, the login takes three, and two questions follow. TLS would take two more.
  expect(relay.roundTripsOfOne).toBe(6)

  await driver.connect(config)
  // The sleep is started first on purpose. If the user's query had to wait for the second session
  // or shared it, five seconds would pass and 'beside' would win.
  const beside = driver.sidebandQuery('SELECT pg_sleep(5)').then(() => 'beside')
  const first = driver.query('SELECT 1').then(() => 'first')
  expect(await Promise.race([beside, first])).toBe('first')
})

// Over TLS, the cancel's own connection needs a round trip to agree on TLS and at least one for
// the handshake. It thus goes out after 800 ms at the earliest, beyond the 500 ms allowed here.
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
  // The open transaction marks the session: a replacement would not be in one.
  await primary.run('BEGIN')
  // For one cancel, the server interrupts its process twice, at times far enough apart to count as two.
  const running = primary.run(`DO $$ BEGIN PERFORM pg_sleep(60);
    EXCEPTION WHEN query_canceled THEN
      BEGIN PERFORM pg_sleep(5); EXCEPTION WHEN query_canceled THEN PERFORM pg_sleep(5); END;
    END $$`)
  // The statement needs 200 ms to arrive, and a cancel that overtook it would find nothing to
  // interrupt.
  await new Promise((resolve) => setTimeout(resolve, ROUND_TRIP_MS))
  expect(await connection.cancel('primary')).toBe(true)
  await running
  // The block catches the cancel itself, so the statement succeeds and the transaction is neither
  // aborted nor lost.
  expect(connection.txnState).toBe('active')
})

test('a page that is cancelled while its rows are on their way keeps the session', async () => {
  // The page holds 20 rows of 100,000 characters, about 2 MB, which takes four seconds at this
  // speed. When the cancel is sent after half a second, some 3.5 seconds of rows are still to
  // come, more than the cancel's limit of three.
  const relay = await startRelay(servers.postgres15, 0, { bytesPerSecond: 500_000 })
  onTestFinished(() => relay.stop())
  const limits = { idleProbeAfterMs: 15_000, probeTimeoutMs: 5_000, cancelTimeoutMs: 3_000 }
  const driver = new PostgresDriver(new PostgresConnection({ ...limits, closeTimeoutMs: 300 }))
  onTestFinished(() => driver.disconnect())
  const way = { host: '127.0.0.1', port: relay.port }
  const settings = { ...way, ssl: true, tls: { mode: 'require' as const } }
  await driver.connect(postgresConfig('postgres15', 'postgres', settings))
  // A temporary table lives and dies with its session, so reading it at the end proves that the
  // session is still the same.
  await driver.query('CREATE TEMP TABLE kept AS SELECT 1')
  const page = driver.query(`SELECT repeat('x', 100000) FROM generate_series(1, 20) LIMIT 20`)
  await new Promise((resolve) => setTimeout(resolve, 500)) // the server has sent all of it
  expect(await driver.cancelQuery()).toBe(true)
  // Asked before the page has settled, so it also shows that the next statement gets its own
  // answer and not leftover rows.
  const next = driver.query('TABLE kept')
  await page
  expect((await next).rows).toEqual([[1]])
})
