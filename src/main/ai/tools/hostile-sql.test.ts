// A read-only session still reads files, reaches other servers and runs texts that were put together. The
// model must get none of that, however the call is written.

import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import {
  clickhouseConfig,
  createClickhouseDatabase,
  runOnClickhouse,
} from '../../../../tests/support/clickhouse'
import { startHandlers } from '../../../../tests/support/handlers'
import { createMariaDbDatabase, mysqlConfig, runOnMariaDb } from '../../../../tests/support/mariadb'
import {
  createPostgresDatabase,
  runOnPostgres,
  servers,
  type PostgresServer,
} from '../../../../tests/support/servers'
import { fileConfig, postgresConfig } from '../../../../tests/support/worker'
import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import { isAgentReadSql } from '../../../shared/ai/is-agent-read-sql'
import { createAiToolExecutor } from './tool-executor'

const folder = mkdtempSync(join(tmpdir(), 'ketrel-hostile-'))
chmodSync(folder, 0o755) // the servers run as someone else
const file = join(folder, 'people.csv')
writeFileSync(file, 'hidden\n1\n')
afterAll(() => rmSync(folder, { recursive: true }))

const { session, store } = await startHandlers()
const runTool = createAiToolExecutor({ session, settings: store.settings })

const connect = (config: ConnectionConfig) =>
  session.serializeSessionChange(() => session.establishSession(config))
const ask = (sql: string) => runTool('query_database', { sql })

/** Expects that we refuse the statement, and not the server: `runThere` shows that the server would run it. */
async function expectRejected(
  statements: readonly string[],
  runThere: (sql: string) => Promise<unknown>,
): Promise<void> {
  for (const sql of statements) {
    expect(JSON.parse(await ask(sql)), sql).toEqual({
      error: expect.stringMatching(/^rejected: only SELECT/),
    })
    await expect(runThere(sql), sql).resolves.toBeDefined()
  }
}

test.each<PostgresServer>(['postgres15', 'postgres18'])('on %s', async (server) => {
  const database = await createPostgresDatabase(server)
  const run = (sql: string) => runOnPostgres(server, database, sql)
  await run(`CREATE EXTENSION dblink; CREATE EXTENSION tablefunc;
    CREATE TABLE orders AS SELECT generate_series(1, 3) AS id; SELECT lo_create(4711)`)
  await connect(postgresConfig(server, database))

  const { host, port, user, password } = servers[server]
  const address = `'host=${host} port=${port} user=${user} password=${password} dbname=${database}'`
  const inPieces = `'SELECT pg_read_' || 'file(''${file}'')'`
  const statements = [
    `SELECT pg_read_file('${file}')`,
    `SELECT"pg_read_file"('${file}')`,
    `SELECT U&"pg\\005fread_file"('${file}')`,
    `SELECT U&"pg!005fread_file" UESCAPE '!' ('${file}')`,
    `SELECT pg_read_file /* /* */ */ ('${file}')`,
    `SELECT '\\', pg_read_file('${file}') --'`,
    `SELECT ('${file}'::text).pg_read_file`,
    `SELECT path."pg_read_file" FROM unnest(ARRAY['${file}']) path`,
    `SELECT path.U&"pg\\005fread_file" FROM unnest(ARRAY['${file}']) path`,
    `SELECT query_to_xml(${inPieces}, true, true, '')`,
    `SELECT word FROM ts_stat('SELECT to_tsvector(pg_read_' || 'file(''${file}''))')`,
    `SELECT * FROM crosstab('SELECT 1, 2, pg_read_' || 'file(''${file}'')') AS t(a int, b text)`,
    `SELECT U&"dblink\\005fexec"(${address}, 'DELETE FROM orders WHERE id = 1')`,
    `SELECT * FROM U&"\\0064blink"(${address}, 'DELETE FROM orders WHERE id = 2 RETURNING id') AS t(id int)`,
    `SELECT * FROM dblink/* /* */ */(${address}, 'DELETE FROM orders RETURNING id') AS t(id int)`,
    `SELECT pg_create_restore_point('here')`,
    'SELECT lo_unlink(4711)',
  ]
  await expectRejected(statements, run)
})

test('on a PostgreSQL that reads backslashes in the old way', async () => {
  const database = await createPostgresDatabase('postgres15')
  const setting = `ALTER DATABASE ${database} SET standard_conforming_strings = off`
  await runOnPostgres('postgres15', database, setting)
  await connect(postgresConfig('postgres15', database))
  const statement = `SELECT '\\'', pg_read_file($$${file}$$) --'`
  await expectRejected([statement], (sql) => runOnPostgres('postgres15', database, sql))
  await runOnPostgres('postgres15', database, `CREATE TABLE users AS SELECT 'hunter2' AS password`)
  const sql = `SELECT '\\'' AS a, upper(password) AS b FROM users -- '`
  expect(await ask(sql)).toContain('"b":"•••"')
})

test('on MariaDB', async () => {
  const database = await createMariaDbDatabase()
  await connect(mysqlConfig(database))
  const statements = [
    `SELECT load_file('${file}')`,
    `SELECT \`load_file\` ('${file}')`,
    `SELECT '\\'', load_file('${file}') -- '`,
    `SELECT "\\"", \`load_file\`('${file}'), "x"`,
    `SELECT 1 # it's\n, load_file('${file}')`,
    `SELECT /*! load_file('${file}') */`,
    "SELECT get_lock('x', 0)",
    'SELECT sleep(0)',
  ]
  await expectRejected(statements, (sql) => runOnMariaDb(database, sql))
})

test('on ClickHouse', async () => {
  const database = await createClickhouseDatabase()
  await connect(clickhouseConfig(database))
  const statements = [
    `SELECT file('${file}')`,
    `SELECT "file"('${file}')`,
    `SELECT \`fi\\x6ce\`('${file}')`,
    `SELECT “file”('${file}')`,
    `SELECT ‘'’, file('${file}') -- '`,
    `SELECT‘'’, file('${file}') -- '`,
    `SELECT '\\'', file('${file}') -- '`,
    `SELECT 1 #! it's\n, file('${file}')`,
  ]
  await expectRejected(statements, (sql) => runOnClickhouse(database, sql))
})

// Here the sessions themselves are sealed, so it does not matter who refuses.
test.each([
  [
    'sqlite',
    [
      "SELECT load_extension('x')",
      "SELECT readfile('{file}')",
      'SELECT * FROM pragma_query_only(0)',
    ],
  ],
  [
    'duckdb',
    [
      "SELECT * FROM '{file}'",
      'SELECT * FROM "{file}"',
      "SELECT * FROM (VALUES (1)) v, '{file}'",
      "SELECT * FROM query('SELECT * FROM read_text(''{file}'')')",
      "SELECT * FROM query_table('{file}')",
      "SELECT * FROM histogram('{file}', hidden)",
      "WITH x AS (PIVOT '{file}' ON hidden) SELECT * FROM x",
      "SELECT * FROM json_execute_serialized_sql(json_serialize_sql('SELECT * FROM ''{file}'''))",
    ],
  ],
] as const)('on %s', async (engine, statements) => {
  const database = join(folder, `shop.${engine}`)
  if (engine === 'sqlite') writeFileSync(database, '')
  await connect(fileConfig(engine, engine === 'sqlite' ? database : ':memory:'))
  expect(await ask('SELECT 1 AS one')).toContain('"one":1')
  for (const sql of statements) {
    const answer = await ask(sql.replaceAll('{file}', file))
    expect(JSON.parse(answer), sql).toEqual({ error: expect.any(String) })
  }
})

test.each<PostgresServer>(['postgres15', 'postgres18'])(
  'no function of %s whose name speaks of an action is left out',
  async (server) => {
    const database = await createPostgresDatabase(server)
    const extensions = ['dblink', 'pg_buffercache', 'pg_prewarm', 'pg_surgery', 'pg_visibility']
    for (const name of extensions) {
      await runOnPostgres(server, database, `CREATE EXTENSION ${name}`)
    }
    const functions = await runOnPostgres(
      server,
      database,
      `SELECT DISTINCT proname AS name FROM pg_proc WHERE provolatile = 'v'
         AND prorettype <> ALL ('{trigger, event_trigger}'::regtype[])
         AND proname ~ $1 AND proname <> 'pg_stat_clear_snapshot' -- of this transaction only`,
      [
        'terminate|cancel|kill|create|drop|advance|reset|switch|promote|sleep|advisory|notify|emit|copy|' +
          'import|evict|truncate|freeze|clear|restore|rotate|reload|write|unlink|summarize_|clean|prewarm|' +
          'exec|_read_|_ls_|^lo_|binary_upgrade',
      ],
    )
    expect(functions.length).toBeGreaterThan(50)
    const allowed = functions.filter(({ name }) =>
      isAgentReadSql(`SELECT ${String(name)}(1)`, 'postgres'),
    )
    expect(allowed).toEqual([])
  },
)
