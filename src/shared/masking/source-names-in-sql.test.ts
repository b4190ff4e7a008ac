import { expect, test } from 'vitest'
import type { ColumnMeta } from '../results/query-result'
import { withSourceNames } from './source-names-in-sql'

test.each([
  'SELECT id, u.password AS p FROM users u',
  'SELECT "password" "p", id FROM users',
  'WITH x AS (SELECT `password`\n  p FROM users) SELECT p, id FROM x',
])('%s', (sql) => {
  const columns: ColumnMeta[] = ['id', 'p'].map((name) => ({
    name,
    dataTypeID: 0,
    dataTypeName: 'String',
  }))
  const [id, p] = withSourceNames(sql, { columns }).columns
  expect([id?.sources, p?.sources?.[0]]).toEqual([undefined, { name: 'password' }])
})

test('a wide blank hides no column where it separates words', () => {
  const columns: ColumnMeta[] = [{ name: 'x', dataTypeID: 0, dataTypeName: 'text' }]
  const sql = 'SELECT\u00a0password\u200bAS x FROM users'
  for (const engine of ['duckdb', 'clickhouse']) {
    expect(withSourceNames(sql, { columns }, engine).columns[0]?.sources).toEqual([
      { name: 'password' },
    ])
  }
})

test.each([
  [
    'nested too deep to follow',
    'secret',
    `${'SELECT ('.repeat(5_000)}SELECT id${')'.repeat(5_000)}`,
  ],
  [
    'renamed thousands of times',
    'password',
    `SELECT x FROM (SELECT password a0, ${Array.from({ length: 3_500 }, (_, n) => `a${n} a${n + 1}`).join()}, a3500 x)`,
  ],
])('%s', (_, source, sql) => {
  const columns: ColumnMeta[] = [{ name: 'x', dataTypeID: 0, dataTypeName: 'text' }]
  expect(withSourceNames(sql, { columns }).columns[0]?.sources).toContainEqual({ name: source })
})
