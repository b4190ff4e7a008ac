// The window names the schema in which SQL runs. With a wrong name, the user changes another table than they think.

import { expect, onTestFinished, test } from 'vitest'
import { startRelay } from '../../../tests/support/relay'
import {
  createPostgresDatabase,
  runOnPostgres,
  servers,
  type PostgresServer,
} from '../../../tests/support/servers'
import { postgresConfig } from '../../../tests/support/worker'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { PostgresDriver } from './postgres-driver'

/**
 * The only value in each `customer` table tells which schema a plain name led to. `use_tenant`
 * changes the path from inside a function, so a statement that calls it does not mention the path
 * at all.
 */
const SCHEMAS = `CREATE SCHEMA app; CREATE SCHEMA other; CREATE SCHEMA brief;
  CREATE TABLE app.customer AS SELECT 'app' AS place; CREATE TABLE customer AS SELECT 'public' AS place;
  CREATE FUNCTION use_tenant(name text) RETURNS text LANGUAGE sql AS
    $$ SELECT set_config('search_path', name, false) $$`

/**
 * Gives each test a database of its own and notes every reported path in `told`, joined by commas,
 * so that an empty path becomes an empty string. The callback is set before the connect, or the
 * first report could be missed.
 */
async function openDriver(server: PostgresServer, settings: Partial<ConnectionConfig> = {}) {
  const database = await createPostgresDatabase(server)
  await runOnPostgres(server, database, SCHEMAS)
  const driver = new PostgresDriver()
  onTestFinished(() => driver.disconnect())
  const told: string[] = []
  driver.connection.onSearchPath = ({ schemas }) => told.push(schemas.join())
  await driver.connect(postgresConfig(server, database, settings))
  driver.setConnectionGen(1)
  const run = async (sql: string) => {
    // Some steps are meant to fail, such as the division by zero, and what follows in the aborted
    // transaction fails as well. Only the reported path matters here.
    await driver.query(sql).catch(() => {})
    await driver.query('SHOW timezone').catch(() => {}) // is answered after the question
    // Lets the event loop turn once more, so that a report which has just arrived is in `told`
    // before its last entry is read. When nothing new was reported, that entry is the earlier
    // path.
    await new Promise((resolve) => setTimeout(resolve))
    return told.at(-1)
  }
  return { driver, told, run }
}

test.each([
  ['postgres10', {}],
  ['postgres18', {}],
  ['postgres18', servers.pgbouncer.session],
] as const)('%s says after each change where SQL runs', async (server, settings) => {
  const { run } = await openDriver(server, settings)
  // A role belongs to the whole server and not to one database, so it needs a random name and a
  // cleanup of its own. The space in it makes quotes necessary.
  const role = `tenant ${crypto.randomUUID()}`
  onTestFinished(() => void runOnPostgres(server, 'postgres', `DROP ROLE "${role}"`))
  // Each pair holds a statement and the path last reported after it. After `SET LOCAL` the old
  // path still stands, because PostgreSQL refuses to change the isolation level once a query has
  // run; the next `SELECT` brings `other`. `ROLLBACK TO s` takes back `app`, and `ROLLBACK` takes
  // back all that was set since `BEGIN`. Under the new role its own schema comes first, since the
  // default path starts with the schema named like the current role.
  const steps = [
    ['SELECT 1', 'public'],
    ['SET search_path = app, public', 'app,public'],
    ['BEGIN', 'app,public'],
    [`SET LOCAL "search_path" = 'other'`, 'app,public'], // the question would be the first to read
    ['SET TRANSACTION ISOLATION LEVEL SERIALIZABLE', 'app,public'],
    ['SELECT 1', 'other'],
    ['SAVEPOINT s', 'other'],
    ['SET search_path = app', 'app'],
    ['ROLLBACK TO s', 'other'],
    ['SELECT 1 / 0', 'other'],
    ['ROLLBACK', 'app,public'],
    [`SELECT pg_catalog.set_config('search_path', '', false)`, ''],
    [`SELECT public.use_tenant('other')`, 'other'],
    ['RESET ALL', 'public'],
    ['SET search_path = brief, public', 'brief,public'],
    ['DROP SCHEMA brief', 'public'],
    ['RESET search_path', 'public'],
    [`CREATE ROLE "${role}"`, 'public'],
    [`CREATE SCHEMA "${role}" AUTHORIZATION "${role}"`, 'public'],
    [`SET ROLE "${role}"`, `${role},public`],
    ['RESET ROLE', 'public'],
    [`DROP SCHEMA "${role}"`, 'public'],
  ] as const
  const said: unknown[] = []
  // One after the other, since each step builds on the state that the one before it left.
  for (const [sql] of steps) said.push([sql, await run(sql)])
  expect(said).toEqual(steps)
})

test('a transaction is told how to read after its search path, also behind COMMIT AND CHAIN', async () => {
  const { driver, told } = await openDriver('postgres18')
  await driver.query('TABLE customer', undefined, { internal: true }) // a page of a table, before it
  // If the path were asked for right after `SET LOCAL`, the server would refuse the isolation
  // level and the third statement would reject. `COMMIT AND CHAIN` opens the next transaction at
  // once, without a `BEGIN`, and the second round shows that the same holds there.
  for (const start of ['BEGIN', 'COMMIT AND CHAIN']) {
    await driver.query(start)
    await driver.query('SET LOCAL search_path = app')
    await driver.query('SET TRANSACTION ISOLATION LEVEL REPEATABLE READ')
    const { rows } = await driver.query('SELECT place FROM customer')
    expect(rows).toEqual([['app']])
  }
  await driver.query('ROLLBACK AND CHAIN')
  await driver.query('SET search_path = other', undefined, { internal: true }) // by a press in the window
  // Polled, because no statement waits for the report.
  await expect.poll(() => told.at(-1)).toBe('other')
})

test('behind a pooler by transaction, no statement waits for the question', async () => {
  const relay = await startRelay(servers.pgbouncer.transaction)
  onTestFinished(() => relay.stop())
  const way = { ...servers.pgbouncer.transaction, port: relay.port }
  const { driver, told } = await openDriver('postgres18', way)
  await driver.query('SELECT 1')
  // Counted only from here, so that the login and the first statement stay out of it.
  const before = relay.roundTrips
  for (const sql of ['BEGIN', 'COMMIT', 'BEGIN', 'COMMIT']) await driver.query(sql)
  // Four statements take four round trips, so no question went along as a trip of its own. The
  // path was reported just once.
  expect([relay.roundTrips - before, told]).toEqual([4, ['public']])
})

test('the next statement does not wait for the answer, and the assistant follows it', async () => {
  const relay = await startRelay(servers.postgres15, 0, { delayMs: 200 })
  onTestFinished(() => relay.stop())
  const start = { bootstrapSql: 'SET search_path = other', readOnly: true }
  const way = { host: '127.0.0.1', port: relay.port }
  const { driver, told } = await openDriver('postgres15', { ...way, ...start })
  const names = ['app', 'other', 'public', 'other', 'app']
  const startedAt = performance.now()
  for (const name of names) await driver.query(`SET search_path = ${name}`)
  // With five names the limit is 1.5 × 400 × 5 = 3000 ms. The statements alone take about 2000 ms;
  // one more round trip for each would make it 4000 and fail the test.
  expect(performance.now() - startedAt).toBeLessThan(1.5 * 400 * names.length) // each takes 400 ms
  expect((await driver.query('SELECT place FROM customer')).rows).toEqual([['app']])
  // The first `other` comes from the bootstrap SQL. After it each change is reported once and in
  // order, though the next statement was sent without waiting.
  expect(told).toEqual(['other', ...names])
  expect((await driver.aiQuery('SELECT place FROM customer')).rows).toEqual([['app']])
})

test('the answer never gets among the rows of a statement, also when the question had to wait', async () => {
  const relay = await startRelay(servers.postgres18, 0, { delayMs: 50 })
  onTestFinished(() => relay.stop())
  const driver = new PostgresDriver()
  onTestFinished(() => driver.disconnect())
  await driver.connect(
    postgresConfig('postgres18', 'postgres', { host: '127.0.0.1', port: relay.port }),
  )
  // The text 'search_path' is only a value in the statement, but it is enough to have the path
  // asked for. The query after it is sent while that may still be under way, and must get its own
  // row alone.
  for (let round = 0; round < 3; round++) {
    // The question waits until the session has its encoding again.
    await driver.query(`SELECT set_config('client_encoding', 'LATIN1', false), 'search_path'`)
    expect((await driver.query(`SELECT 'mine'`)).rows).toEqual([['mine']])
  }
})
