// What MySQL 8 and 9 say otherwise than MariaDB, written down from its manual and played back here: the test
// servers have no MySQL.

import mysql, { type Connection } from 'mysql2'
import type { AddressInfo, Server, Socket } from 'node:net'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { mysqlConfig } from '../../../tests/support/mariadb'
import { playMysql8Login, type Mysql8Login } from '../../../tests/support/mysql-8-login'
import { diagnose } from '../../main/connections/diagnosis/diagnose'
import { startWorker, type TestWorker } from '../../../tests/support/worker'
import type { TlsMode } from '../../shared/connections/connection-config'
import { openRows } from '../../shared/results/open-rows'
import { readCell } from './cells'
import { dial } from './dial'

type Answer = unknown[][] | { code: number; message: string }

/**
 * The first pattern that matches wins, so the order counts when a statement fits more than one. A
 * list of rows is played as a result, an object as an error.
 */
const answers: [RegExp, Answer][] = [
  [/VERSION\(\)/, [['8.0.36-0ubuntu0.22.04.1']]],
  [/@@character_set_client/, [['utf8mb4']]],
  [
    /SELECT slow/,
    {
      code: 3024,
      message: 'Query execution was interrupted, maximum statement execution time exceeded',
    },
  ],
  [
    /^EXPLAIN FORMAT=JSON SELECT/,
    [
      [
        `{"query_block": {"select_id": 1, "cost_info": {"query_cost": "0.35"}, "table": {
       "table_name": "t", "access_type": "ALL", "rows_examined_per_scan": 1}}}`,
      ],
    ],
  ],
  [/information_schema.schemata/, [['shop']]],
  [
    /information_schema.columns/,
    [
      ['shop', 't', 'at', 'timestamp', '1', '', 'NO', 'CURRENT_TIMESTAMP', 'DEFAULT_GENERATED'],
      ['shop', 't', 'sum', 'int', '2', '', 'YES', null, 'VIRTUAL GENERATED'],
    ],
  ],
  [
    /information_schema.statistics/,
    [
      ['shop', 't', 'by_name', '1', '1', 'name', '10'],
      ['shop', 't', 'by_name', '1', '2', null, null],
    ],
  ],
]

const newPlan = { query_plan: { operation: 'Table scan on t' }, json_schema_version: '2.0' }

/**
 * Collects each statement the client sends, so that a test can check what connecting has set on
 * the session.
 */
const asked: string[] = []
/**
 * While this is on, each EXPLAIN gets the newer plan format. A statement that ends by setting
 * explain_json_format_version to 1 turns it off in play.
 */
let usesNewPlans = false
const server = mysql.createServer(play)
let worker: TestWorker

beforeAll(async () => {
  worker = await startWorker()
  // The wrapper of the library is bypassed to reach the net server inside, which tells the port
  // that the system chose for 0.
  const listening = (server as unknown as { _server: Server })._server
  await new Promise<void>((resolve) => {
    server.listen(0)
    listening.on('listening', resolve)
  })
  const { port } = listening.address() as AddressInfo
  const config = mysqlConfig('shop', { host: 'localhost', port })
  // The limit of 1,500 ms is what the first test looks for among the statements. The version is
  // expected without the suffix of the distribution that the played answer carries.
  const { serverVersion } = await worker.ask('connect', { config, statementTimeoutMs: 1_500 })
  expect(serverVersion).toBe('MySQL 8.0.36')
})
afterAll(async () => {
  await worker.stop()
  server.close(() => {})
})

function play(client: Connection): void {
  // An error event without a listener would be thrown and end the test process.
  client.on('error', () => {})
  // Whoever plays a server numbers its packets: from 1 in every answer.
  const packets = client as unknown as { sequenceId: number; stream: Socket }
  packets.stream.once('data', () => (packets.sequenceId = 0)) // the login is over
  client.serverHandshake({
    protocolVersion: 10,
    serverVersion: '8.0.36',
    connectionId: 7,
    statusFlags: 2,
    characterSet: 45,
    capabilityFlags: 0xffffff ^ 0x800,
  })
  // Notes the statement, looks up its answer and sends it. Without an answer, a SELECT gets an
  // empty result and anything else a plain OK, so that settings made while connecting succeed.
  const answer = (sql: string) => {
    asked.push(sql)
    if (sql.endsWith('explain_json_format_version = 1')) usesNewPlans = false
    const found =
      usesNewPlans && sql.startsWith('EXPLAIN')
        ? [[JSON.stringify(newPlan)]]
        : answers.find(([pattern]) => pattern.test(sql))?.[1]
    packets.sequenceId = 1
    if (!found && !/^\s*SELECT/.test(sql)) client.writeOk()
    else if (found && !Array.isArray(found)) client.writeError(found)
    else client.writeTextResult(...table(found ?? []))
    packets.sequenceId = 0
  }
  client.on('query', answer)
  client.on('stmt_prepare', answer) // also told of SET
}

/** As the client's own server wants it: records, and columns of plain text. */
function table(rows: unknown[][]): [object[], object[]] {
  // The first row decides how many columns there are. With no rows a single column c0 is made up,
  // so that the result still has a header.
  const columns = (rows[0] ?? ['']).map((_, index) => ({
    catalog: 'def',
    schema: '',
    table: '',
    orgTable: '',
    name: `c${index}`,
    orgName: '',
    characterSet: 45,
    columnLength: 1_000,
    columnType: 253,
    flags: 0,
    decimals: 0,
  }))
  return [rows.map((row) => Object.fromEntries(row.map((cell, at) => [`c${at}`, cell]))), columns]
}

// The server takes whole milliseconds here, hence 1500 and not 1.5. Its error 3024 has to come out
// with the same wording as a time limit elsewhere.
test('time limits are in milliseconds and have an error of their own', async () => {
  expect(asked).toContain('SET SESSION max_execution_time = 1500')
  await expect(worker.query('SELECT slow')).rejects.toThrow(
    'canceling statement due to statement timeout',
  )
})

test('plans, of which MySQL 9 has a second format', async () => {
  // The expected "Full scan" belongs to the older plan in the list of answers, which is played
  // only after the client has asked for format 1.
  usesNewPlans = true
  const { result } = await worker.ask('explain', { sql: 'SELECT 1', analyze: false })
  expect(openRows(result).rows[0]![0]).toContain('"Node Type":"Full scan","Relation Name":"t"')
})

test('expressions as defaults and in indexes', async () => {
  const { info } = await worker.ask('introspect', {})
  expect(info).toMatchObject({
    columns: [
      { name: 'at', hasDefault: true, defaultExpr: 'CURRENT_TIMESTAMP', identity: null },
      { name: 'sum', hasDefault: true, defaultExpr: null, isGenerated: true },
    ],
    indexes: [{ definition: 'CREATE INDEX `by_name` ON `t` (`name`(10), <expr>)' }],
  })
  // The extra text DEFAULT_GENERATED must not count as generated. This needs a check of its own,
  // since toMatchObject ignores additional properties.
  expect('columns' in info && info.columns[0]).not.toHaveProperty('isGenerated')
})

// Twelve bytes make three floats of four bytes each. Simply widened to a double, the first would
// read 0.10000000149011612, so the cell has to give the shortest number that stands for the same
// float.
test('a vector holds its numbers, or nothing', () => {
  const cell = (bytes: Buffer | null) =>
    readCell({ type: 'VECTOR', buffer: () => bytes } as never, () => [])
  expect(cell(null)).toBeNull()
  expect(cell(Buffer.from('cdcccc3d000000407684df50', 'hex'))).toEqual([0.1, 2, 3e10])
})

// Servers of this age ask it of each account that they don't have in memory.
describe('a login with the whole password', () => {
  // The letter outside ASCII makes the login depend on the encoding of the password too.
  const password = 'schlüssel'
  // Only the login matters here, so the connection is dropped as soon as dial resolves.
  const open = async (server: Mysql8Login, host: string, mode: TlsMode) => {
    const tls = { ssl: mode !== 'disable', tls: { mode } }
    const config = mysqlConfig('shop', { host, port: server.port, password, ...tls })
    const client = await dial(config)
    client.destroy()
  }
  // Leads here too, but is an address like those on a network.
  const elsewhere = '0.0.0.0'

  // Each row names the server's kind of TLS, the host, the mode of the client and the way in which
  // the password is expected to arrive. With TLS off or not usable, localhost still allows the way
  // by key.
  test.each([
    ['good', elsewhere, 'prefer', 'by TLS'],
    ['good', 'localhost', 'disable', 'by key'],
    ['none', 'localhost', 'prefer', 'by key'],
    ['old', 'localhost', 'prefer', 'by key'],
  ] as const)('server’s TLS: %s, at %s with "%s": %s', async (tls, host, mode, way) => {
    const server = await playMysql8Login(password, { tls })
    await open(server, host, mode).finally(() => server.close())
    expect(server.logins).toEqual([way])
  })

  // With TLS disabled and a host that is not local, the login has to fail before it is completed,
  // so the server's list stays empty. The failure must then be explained as a need for TLS and
  // point to the ssl field.
  test.each([false, true])('over a network, no key is taken from anybody', async (switches) => {
    const server = await playMysql8Login(password, { tls: 'good', switches })
    const config = mysqlConfig('shop', { host: elsewhere, port: server.port })
    const error: unknown = await open(server, elsewhere, 'disable').catch((failure) => failure)
    server.close()
    expect(server.logins).toEqual([])
    const diagnosis = diagnose({ error, config, ssh: undefined, forwardError: undefined })
    expect(diagnosis).toMatchObject({ cause: 'login-needs-tls', field: 'ssl' })
  })
})
