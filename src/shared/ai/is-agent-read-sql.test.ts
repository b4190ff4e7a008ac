import { expect, test } from 'vitest'
import { isAgentReadSql } from './is-agent-read-sql'

test.each([
  '-- newest first\nSELECT * FROM orders ORDER BY id DESC',
  "SELECT 'delete from orders', note FROM log",
  'EXPLAIN ANALYZE SELECT 1',
  'SHOW search_path',
])('reads: %s', (sql) => expect(isAgentReadSql(sql)).toBe(true))

test.each([
  ['DELETE FROM orders'],
  ['WITH gone AS (DELETE FROM orders RETURNING *) SELECT * FROM gone'],
  ['SELECT * INTO copy FROM orders'],
  ['SELECT * FROM orders FOR SHARE'],
  ["SELECT nextval('ids')"],
  ['SELECT pg_terminate_backend(1)'],
  ['SELECT "pg_sleep_for"(\'1 hour\')'],
  ['EXPLAIN CREATE TABLE copy AS SELECT 1'],
  ["SELECT * FROM '/etc/passwd'", 'duckdb'],
  ["SELECT * FROM read_csv('/etc/passwd')", 'duckdb'],
  ["SELECT `load_file`('/etc/passwd')", 'mysql'],
  ["SELECT * FROM url('http://intranet/', CSV)", 'clickhouse'],
])('does more than read: %s', (sql, engine?: string) => {
  expect(isAgentReadSql(sql, engine)).toBe(false)
})
