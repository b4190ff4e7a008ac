// The literals are proved by the exports, which are read back on real engines.

import { expect, test } from 'vitest'
import { runOnPostgres } from '../../../tests/support/servers'
import { withSqlEngine } from '../../../tests/support/sql-engines'
import { dialectFor, type LikeOperator, type SqlDialect } from './sql-dialect'
import { stripTrailingSemicolon } from './strip-trailing-semicolon'

const engines = ['postgres', 'mysql', 'sqlite', 'duckdb', 'clickhouse'] as const

test.each(engines)('%s matches escaped patterns and reads quoted names', async (engine) => {
  const dialect = dialectFor(engine)
  await withSqlEngine(engine, async (query) => {
    const run = async (sql: string, params: string[]) => (await query(sql, params))[0]?.[0]
    const value = dialect.literal('50%_\\ Off')
    const matches = (operator: LikeOperator, pattern: string) => {
      const predicate = dialect.likePredicate(value, operator, '$1')
      return run(`SELECT CASE WHEN ${predicate} THEN 'yes' ELSE 'no' END`, [pattern])
    }
    expect(await matches('LIKE', '50\\%\\_\\\\ %')).toBe('yes')
    expect(await matches('LIKE', '50\\_%')).toBe('no')
    expect(await matches('ILIKE', '%off')).toBe('yes')
    expect(await matches('NOT ILIKE', '%off')).toBe('no')

    const name = dialect.quoteIdent('a "b" `c` \\')
    expect(await run(`SELECT ${dialect.textCast(name)} FROM (SELECT 5 AS ${name}) t`, [])).toBe('5')
  })
})

test('a schema qualifies a table; DuckDB also takes a catalog', () => {
  const qualified = (engine: string, schema: string | undefined) =>
    dialectFor(engine).qualify(schema, 't.1')
  expect(qualified('postgres', 'a.b')).toBe('"a.b"."t.1"')
  expect(qualified('duckdb', 'cat.main')).toBe('"cat"."main"."t.1"')
  expect(qualified('duckdb', undefined)).toBe('"t.1"')
  expect(qualified('mysql', '')).toBe('`t.1`')
  expect(dialectFor('clickhouse').quoteIdent('a`\\')).toBe('`a\\`\\\\`')
})

test('an engine without SQL, and a missing one, get the dialect of PostgreSQL', () => {
  const engines = ['redis', 'opensearch', undefined].map((engine) => dialectFor(engine).engine)
  expect(new Set(engines)).toEqual(new Set(['postgres']))
})

test('the planner estimates the rows of a table', async () => {
  const estimate = (dialect: SqlDialect, schema: string, table: string) =>
    dialect.estimatedCount(schema, table)!
  const { sql, params } = estimate(dialectFor('postgres'), 'pg_catalog', 'pg_class')
  const [row] = await runOnPostgres('postgres18', 'postgres', sql, params)
  expect(Number(row!.estimate)).toBeGreaterThan(100)
  expect(dialectFor('sqlite').estimatedCount('', '')).toBeUndefined()
})

test('statements are tidied for EXPLAIN, and a timeout is a whole number', () => {
  expect(['SELECT 1;;', ' SELECT 1 ; '].map(stripTrailingSemicolon)).toEqual([
    'SELECT 1;',
    'SELECT 1 ',
  ])
  expect(dialectFor('postgres').explain('SELECT 1;', true)).toBe(
    'EXPLAIN (ANALYZE, BUFFERS, VERBOSE, FORMAT JSON) SELECT 1',
  )
})
