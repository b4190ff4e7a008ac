/*
 * Runs the MCP server from end to end: an SDK client calls tools over HTTP, while `ask` takes the
 * part of the application's own page and `pushed` collects the events sent to that page. All tests
 * share one client, one server and one set of settings, and some change these for good. The order
 * therefore matters: the access to postgres goes from read to schema, back to read and then to
 * propose, and notes on sqlite stay off once the test of five proposals has run. A proposal is
 * tested by starting the call without awaiting it, taking the request id from the pushed event,
 * answering as the user, and only then reading the result.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DuckDBInstance } from '@duckdb/node-api'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import Database from 'better-sqlite3'
import pg from 'pg'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { atEnd } from '../../../tests/support/at-end'
import { clickhouseConfig } from '../../../tests/support/clickhouse'
import { freePort } from '../../../scripts/free-port.mjs'
import { startHandlers } from '../../../tests/support/handlers'
import { mysqlConfig } from '../../../tests/support/mariadb'
import { createPostgresDatabase, runOnPostgres, servers } from '../../../tests/support/servers'
import { testKeychain } from '../../../tests/support/store'
import { postgresConfig } from '../../../tests/support/worker'
import type { AiActionResult } from '../../shared/ai/agent-actions'
import type { AiEvent } from '../../shared/ai/ai-event'
import { ConnectionConfig } from '../../shared/connections/connection-config'

const { store, ask, pushed } = await startHandlers()
const client = new Client({ name: 'Editor', version: '1' })
const folder = mkdtempSync(join(tmpdir(), 'ketrel-mcp-'))
atEnd(() => rmSync(folder, { recursive: true }))

/**
 * Host, port and password are mere fillers for engines that open a file. The given config is
 * spread last and may replace them.
 */
const file = (id: string, config: object) =>
  ConnectionConfig.parse({ id, name: id, host: 'file', port: 1, password: '', ...config })
const people = join(folder, 'people.duckdb')
const database = await createPostgresDatabase('postgres18')
/**
 * The folder of `gone` is never created, so opening that connection fails with an error about a
 * path. Postgres must stay last, because a later test restores it with `at(-1)`.
 */
const connections = [
  file('sqlite', { engine: 'sqlite', database: join(folder, 'shop.db') }),
  file('duckdb', { engine: 'duckdb', database: people }),
  file('gone', { engine: 'sqlite', database: join(folder, 'gone', 'shop.db') }),
  { ...mysqlConfig('mysql'), id: 'mysql', name: 'mysql' },
  { ...clickhouseConfig('default'), id: 'clickhouse', name: 'clickhouse' },
  postgresConfig('postgres18', database, { id: 'postgres', name: 'postgres' }),
]

beforeAll(async () => {
  new Database(join(folder, 'shop.db')).exec('CREATE TABLE orders (id)').close()
  await runOnPostgres('postgres18', database, 'CREATE TABLE orders (id int)')
  // The connection and the instance are both closed again, so that this setup has no hold on the
  // file when the application opens it.
  const duckdb = await DuckDBInstance.create(people)
  const connection = await duckdb.connect()
  await connection.run('CREATE TABLE people (town text)')
  connection.closeSync()
  duckdb.closeSync()
  for (const config of connections) store.vault.saveConnection(config)
  const mcpPort = await freePort()
  // Each connection starts with the right to read. A refusal in the tests below thus has another
  // cause, unless the test lowers the right itself.
  const connectionMcpAccess = Object.fromEntries(connections.map(({ id }) => [id, 'read' as const]))
  await ask('ketrel:settings:set', { mcpEnabled: true, mcpPort, connectionMcpAccess })
  // A server that failed to start shows up here, and not as an unclear connection error further
  // down.
  expect(await ask('ketrel:mcp:status')).toMatchObject({ state: 'listening' })
  const headers = { Authorization: `Bearer ${await ask('ketrel:mcp:token')}` }
  const url = new URL(`http://localhost:${mcpPort}/mcp`)
  await client.connect(new StreamableHTTPClientTransport(url, { requestInit: { headers } }))
})
afterAll(async () => {
  await client.close()
  await ask('ketrel:settings:set', { mcpEnabled: false })
})

/**
 * Refusals and errors come back as text too, so the tests compare strings. An answer whose first
 * part is not text becomes an empty string.
 */
async function call(name: string, args: object): Promise<string> {
  const { content } = (await client.callTool({ name, arguments: { ...args } })) as CallToolResult
  return content[0]?.type === 'text' ? content[0].text : ''
}

test.each(['sqlite', 'mysql', 'clickhouse'])('%s is read and not written', async (connection) => {
  // ClickHouse would only sort the last SELECT of a UNION.
  const sql = 'SELECT id FROM (SELECT 1 AS id UNION ALL SELECT 2) AS ids ORDER BY id'
  // The query yields the rows 1 and 2, and `max_rows` lets only the first through, so `truncated`
  // must be true.
  const rows = JSON.parse(await call('run_query', { connection, sql, max_rows: 1 })) as object
  expect(rows).toMatchObject({ rows: [{ id: 1 }], truncated: true })
  const refused = await call('run_query', { connection, sql: 'CREATE TABLE t (id int)' })
  expect(refused).toContain('run_query is for read-only statements')
  // Either statement would pass alone; it is the number of them that is refused.
  expect(await call('run_query', { connection, sql: `${sql}; ${sql}` })).toContain('exactly one')
})

test('columns of one name all arrive', async () => {
  const rows = await call('run_query', { connection: 'sqlite', sql: 'SELECT 1 AS id, 2 AS id' })
  // An object holds one value per key, so without the new name `id_2` the first column would be
  // lost.
  expect(rows).toContain('"rows":[{"id":1,"id_2":2}]')
})

test('an engine without a read-only session shows its structure, but runs no query', async () => {
  expect(await call('get_schema', { connection: 'duckdb', table: 'people' })).toContain('town')
  // The connection has the right to read, so this refusal is due to the engine alone.
  const refused = await call('run_query', { connection: 'duckdb', sql: 'SELECT 1' })
  expect(refused).toBe('Queries on duckdb connections are not supported over MCP yet.')
})

test('what is read once the right to it was taken away stays here', async () => {
  const other = new pg.Client({ ...servers.postgres18, database })
  await other.connect()
  try {
    // The lock is exclusive by default, so it blocks even a plain SELECT until the transaction
    // ends.
    await other.query('BEGIN; LOCK TABLE orders')
    // Not awaited, since it cannot finish before the COMMIT below.
    const reading = call('run_query', { connection: 'postgres', sql: 'SELECT * FROM orders' })
    const waiting = 'SELECT FROM pg_locks WHERE NOT granted AND relation = $1::regclass'
    // One lock that is not granted means that the query has reached the database and hangs there.
    // Lowering the right any earlier could stop the call before it read anything, which would test
    // something else.
    await expect.poll(async () => (await other.query(waiting, ['orders'])).rowCount).toBe(1)
    const { connectionMcpAccess } = await ask('ketrel:settings:get')
    await ask('ketrel:settings:set', {
      connectionMcpAccess: { ...connectionMcpAccess, postgres: 'schema' },
    })
    // Only now do the rows come back, after the right to read them is gone.
    await other.query('COMMIT')
    expect(await reading).toContain('does not allow read queries')
  } finally {
    // This also frees the table if an expectation failed before the COMMIT; otherwise the pending
    // read would hang.
    await other.end()
  }
})

test('an error tells nothing of the rows, nor of where they lie', async () => {
  // The number is 0, so the database is asked to convert 'ann0', a value that its error message
  // would quote.
  const sql = `SELECT toInt32(concat('ann', toString(number))) FROM numbers(1)`
  const refused = await call('run_query', { connection: 'clickhouse', sql })
  expect(refused).toContain("Cannot parse string '***' as Int32")
  const error = await call('run_query', { connection: 'gone', sql: 'SELECT 1' })
  // Without this check an empty answer would pass the next one and prove nothing.
  expect(error).not.toBe('')
  expect(error).not.toContain(folder)
})

test('a refused login is not sent again before the user has seen to the connection', async () => {
  // Roles belong to the whole Postgres server and not to one database, so a random suffix keeps
  // runs apart.
  const role = `client_${crypto.randomUUID().slice(0, 8)}`
  const setPassword = (word: string) =>
    runOnPostgres('postgres18', database, `ALTER ROLE ${role} PASSWORD '${word}'`)
  await runOnPostgres('postgres18', database, `CREATE ROLE ${role} LOGIN`)
  await setPassword('new')
  const login = { id: 'postgres', name: 'postgres', user: role, password: 'old' }
  const sql = 'SELECT 1'
  // An earlier test left postgres at `schema`. The other entries are carried over unchanged.
  const { connectionMcpAccess } = await ask('ketrel:settings:get')
  await ask('ketrel:settings:set', {
    connectionMcpAccess: { ...connectionMcpAccess, postgres: 'read' },
  })
  await ask('ketrel:vault:save', postgresConfig('postgres18', database, login))
  expect(await call('run_query', { connection: 'postgres', sql })).toContain('password')
  await setPassword('old') // so that another try would pass
  // The saved password is now right, so this refusal can only come from the application
  // remembering the failed login.
  expect(await call('run_query', { connection: 'postgres', sql })).toMatch(
    /password.* earlier login/,
  )
  // Only the name differs from the config saved before: saving is what permits a new login, not a
  // new password.
  await ask('ketrel:vault:save', postgresConfig('postgres18', database, { ...login, name: 'shop' }))
  expect(await call('run_query', { connection: 'postgres', sql })).toContain('"rows":[{')
  await runOnPostgres('postgres18', database, `DROP ROLE ${role}`)
  // Later tests use the same id and need the login that works.
  await ask('ketrel:vault:save', connections.at(-1)!)
})

const events = (kind: AiEvent['kind']) =>
  pushed.map(({ payload }) => payload as AiEvent).filter((event) => event.kind === kind)
let notes = 0
/** Proposes a note for a connection that nobody has opened. */
const propose = () => call('remember', { connection: 'sqlite', text: `Note ${++notes}` })
// Emptied in place, because `pushed` is the very array that the handlers fill. The tests below
// count on finding only their own events.
beforeEach(() => void pushed.splice(0))

// Each row overrides parts of an answer that is `applied` by default. The memory id is shortened
// to six characters, and the path in the last error must arrive as `***`.
test.each<[answer: Partial<AiActionResult>, status: string, message: string]>([
  [{ outcome: 'applied', memoryId: 'abcdef123' }, 'applied', 'Remembered as m:abcdef.'],
  [{ outcome: 'rejected', note: 'Too vague.' }, 'declined', 'The user declined: Too vague.'],
  [{ outcome: 'cancelled' }, 'declined', 'Cancelled in Ketrel. Nothing was changed.'],
  [{ outcome: 'failed', dbError: `No room in ${people}` }, 'failed', 'No room in ***'],
])('the client learns what became of its proposal: %o', async (answer, status, message) => {
  // The call resolves only after the user has answered, so awaiting it here would block the test.
  const proposed = propose()
  await expect.poll(() => events('action')).toHaveLength(1)
  const { requestId } = events('action')[0]!
  await ask('ketrel:ai:action-result', {
    requestId,
    callId: 'call-1',
    outcome: 'applied',
    ...answer,
  })
  expect(JSON.parse(await proposed)).toMatchObject({ status, message })
})

test('five proposals may wait at once, and lose their right together', async () => {
  const proposed = [1, 2, 3, 4, 5].map(propose)
  await expect.poll(() => events('action')).toHaveLength(5)
  // The sixth is refused at once and does not wait for the user.
  expect(await propose()).toContain('Too many proposals are waiting')
  // Withdraws what waits on sqlite and stays in force, so tests that propose a note there have to
  // come before this one.
  await ask('ketrel:settings:set', { connectionAiMemory: { sqlite: false } })
  const withdrawn = events('withdraw')
  expect(withdrawn).toHaveLength(5)
  expect(withdrawn[0]).toMatchObject({ reason: 'Withdrawn: notes were turned off.' })
  for (const answer of await Promise.all(proposed)) {
    expect(answer).toContain('Withdrawn: notes were turned off. Nothing was changed.')
  }
})

test('a client sees the table that the user has just let it make', async () => {
  const connection = 'postgres'
  await ask('ketrel:conn:connect', postgresConfig('postgres18', database, { id: connection }))
  await ask('ketrel:settings:set', { connectionMcpAccess: { [connection]: 'propose' } })
  // Reading the structure before the change makes sure that a remembered copy, if there were one,
  // would fail the last check on `invoices`.
  expect(await call('get_schema', { connection })).not.toContain('invoices')
  const sql = 'CREATE TABLE invoices (id int)'
  const proposed = call('propose_change', { connection, sql, summary: '' })
  await expect.poll(() => events('action')).toHaveLength(1)
  const { requestId } = events('action')[0]!
  // The order is that of a real approval: the user agrees, the statement runs, and then the
  // outcome is reported.
  await ask('ketrel:ai:action-approved', requestId, 'call-1', true)
  await runOnPostgres('postgres18', database, sql) // as the page does it
  await ask('ketrel:ai:action-result', { requestId, callId: 'call-1', outcome: 'applied' })
  expect(await proposed).toContain('applied')
  expect(await call('get_schema', { connection })).toContain('invoices')

  // From here on the password cannot be decrypted, which the list does not need.
  const decrypt = vi.spyOn(testKeychain, 'decrypt').mockImplementation(() => {
    throw new Error('unable to authenticate data')
  })
  expect(await call('list_connections', {})).toContain('"id":"postgres"')
  // Must be undone before the next save, or the rest of the test would run with a keychain that
  // throws.
  decrypt.mockRestore()

  // Now the client reads another database than the one that is open.
  const another = postgresConfig('postgres18', 'postgres', { id: connection, name: connection })
  await ask('ketrel:vault:save', another)
  // The saved connection now names the database `postgres`, while the open one still belongs to
  // the test database. A change approved there would land in the wrong place, so the client is
  // told to open the connection first.
  expect(await call('propose_change', { connection, sql, summary: '' })).toContain('Open postgres')
})
