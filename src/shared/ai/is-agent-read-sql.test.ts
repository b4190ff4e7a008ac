import { expect, test } from 'vitest'
import { isAgentReadSql } from './is-agent-read-sql'

test.each([
  ['-- newest first\nSELECT * FROM orders ORDER BY id DESC'],
  ["SELECT 'delete from orders', note FROM log"],
  ["SELECT * FROM orders o WHERE note IS DISTINCT FROM 'C:\\temp\\'"],
  ['EXPLAIN ANALYZE SELECT 1'],
  ['SHOW search_path'],
  ['WITH "Q1 sales" AS (SELECT 1 AS "Total (net)") SELECT "Total (net)" FROM "Q1 sales"'],
  ['SELECT l.lo_revenue, l.url, l.file FROM lineorder l'],
  ['SELECT slot_name FROM pg_catalog.pg_replication_slots'],
  ['SELECT histogram(price) FROM orders', 'duckdb'],
  ['SELECT `Größe` FROM orders WHERE note = "it\'s" # into', 'mysql'],
])('reads: %s', (sql, engine?: string) => expect(isAgentReadSql(sql, engine)).toBe(true))

// What a read-only session refuses anyway. What it lets through is tried on the engines themselves.
test.each([
  ['DELETE FROM orders'],
  ['WITH gone AS (DELETE FROM orders RETURNING *) SELECT * FROM gone'],
  ['SELECT * INTO copy FROM orders'],
  ['SELECT * FROM orders FOR SHARE'],
  ["SELECT nextval('ids')"],
  ["SELECT ('ids'::regclass).nextval"],
  [`SELECT U&"pg_read!005ffile" UESCAPE E'!' ('/etc/passwd')`],
  [`SELECT U&"pg_readx005ffile" UESCAPE 'x' ('/etc/passwd')`],
  ["SELECT 1 -- as pg_read_file('x') does"],
  ['EXPLAIN CREATE TABLE copy AS SELECT 1'],
  ["SELECT * FROM '/etc/passwd'", 'duckdb'],
  ["SUMMARIZE '/etc/passwd'", 'duckdb'],
  ["SELECT * FROM read_csv('/etc/passwd')", 'duckdb'],
  ["SELECT * FROM url('http://intranet/', CSV)", 'clickhouse'],
])('does more than read: %s', (sql, engine?: string) => {
  expect(isAgentReadSql(sql, engine)).toBe(false)
})
