import { expect, test } from 'vitest'
import {
  createPostgresDatabase,
  runOnPostgres,
  type PostgresServer,
} from '../../../../tests/support/servers'
import { canExplain, explainSql } from './explain-sql'
import { judgeStatements } from './judge-statements'
import { readStatements } from './read-statements'

const readOn = (server: PostgresServer, database: string) =>
  readStatements((sql) => runOnPostgres(server, database, sql))

test.each<[PostgresServer, options: string]>([
  ['postgres15', 'SCHEMA "Our tools"'],
  ['postgres18', 'SCHEMA "Our tools"'],
  ['postgres15', `VERSION '1.7'`], // knows no separate time of execution
])('the statements of %s are read from the extension with %s', async (server, options) => {
  const database = await createPostgresDatabase(server)
  await runOnPostgres(server, database, 'CREATE SCHEMA "Our tools"')
  const { state, result } = await readOn(server, database)
  expect(state).toBe('not-installed')
  expect(result.findings.map(({ action }) => action?.sql)).toEqual([
    'CREATE EXTENSION pg_stat_statements;',
  ])

  await runOnPostgres(server, database, `CREATE EXTENSION pg_stat_statements ${options}`)
  await runOnPostgres(server, database, 'SELECT pg_sleep(0.2), $1::int', [7])
  const outcome = await readOn(server, database)
  expect(outcome.state).toBe('ok')
  // On a busy machine, CREATE EXTENSION may take longer than the sleep, and then comes first.
  const sleep = outcome.rows.find(({ query }) => query.includes('pg_sleep'))
  expect(sleep).toMatchObject({ calls: 1, rows: 1 })
  expect(sleep?.totalMs).toBeGreaterThan(190)
  const times = outcome.rows.map(({ totalMs }) => totalMs)
  expect(times).toEqual(times.toSorted((a, b) => b - a))
})

test('a server without the library says so, also when its configuration names settings of it', async () => {
  const { state, result } = await readStatements((sql) =>
    sql.includes('pg_extension')
      ? Promise.resolve([{ is_loaded: true, view: 'pg_stat_statements', has_exec_time: true }])
      : Promise.reject(
          new Error('pg_stat_statements must be loaded via "shared_preload_libraries"'),
        ),
  )
  expect([state, result.findings[0]?.id]).toEqual(['not-installed', 'library'])
})

test('what takes most of the time, is slow or reads from disk is worth a look', () => {
  const statement = {
    queryId: '1',
    query: "COPY t\n TO '/a'",
    calls: 5,
    rows: 5,
    hitPercent: 99,
    totalMs: 1_001,
    meanMs: 200,
  }
  const { status, summary, findings } = judgeStatements([
    { ...statement, queryId: 'a', totalMs: 60_000, meanMs: 12_000, hitPercent: 50 },
    statement,
    { ...statement, queryId: 'rare', calls: 4, meanMs: 20_000, hitPercent: 0 },
  ])
  expect(findings.map(({ id }) => id)).toEqual(['share:a', 'slow:a', 'cache:a'])
  expect([status, summary]).toEqual(['crit', '3 tracked, top 1.0 min'])
  expect(findings[1]?.evidence).toBe("COPY t TO '/a' (5 calls)")
  expect(judgeStatements([statement]).findings).toEqual([])
})

test('a plan is asked for with the placeholders that the server put in', () => {
  expect(explainSql('select 1;')).toBe('EXPLAIN select 1;')
  expect(explainSql(' select * from t where id = $1; ;\n')).toBe(
    'EXPLAIN (GENERIC_PLAN) select * from t where id = $1;',
  )
})

test.each([
  ['/* app */ SELECT 1', true, true],
  ['with a as (select 1) table a', true, true],
  ['select $1', true, false],
  ['BEGIN ISOLATION LEVEL READ COMMITTED', false, false],
  ['CREATE EXTENSION postgis', false, false],
])('a plan of %s: %s, before version 16: %s', (query, now, before) => {
  expect([canExplain(query, true), canExplain(query, false)]).toEqual([now, before])
})
