/*
 * Pins both answers of isReplaySafeSql: plain reads may be repeated, while writes, locks, unknown
 * functions and answers that depend on the session may not.
 */
import { expect, test } from 'vitest'
import type { ConnectionEngine } from '../connections/connection-config'
import { isReplaySafeSql } from './replay-safe-sql'

// Words such as DELETE or update must not count inside comments, strings and quoted names.
test.each([
  'SELECT count(*), date_trunc(\'day\', at) FROM "order" WHERE id IN (1, 2) GROUP BY 2;',
  '-- DELETE FROM t\nselect \'insert; into\' as deleted, "update" from t',
  'WITH recent AS (SELECT * FROM t) SELECT pg_catalog.format_type(a, 1)::numeric(10, 2) FROM recent',
  'TABLE t',
  'SHOW search_path',
  'VALUES (1), (2)',
  'EXPLAIN (FORMAT JSON) SELECT * FROM t',
])('may run again: %s', (sql) => {
  expect(isReplaySafeSql(sql)).toBe(true)
})

// Even count is refused with a schema other than pg_catalog or in quotes, as it may then be
// someone's own function. Empty text is refused as well.
test.each<[string, ConnectionEngine?]>([
  ['UPDATE t SET a = 1'],
  ['SELECT 1; DELETE FROM t'],
  ['SELECT charge_customers()'],
  ['SELECT public.count(1)'],
  ['SELECT "count"(1)'],
  ["SELECT nextval('ids')"],
  ['SELECT pg_advisory_lock(1)'],
  ['SELECT * FROM t FOR UPDATE'],
  ['SELECT * FROM t FOR KEY SHARE'],
  ['SELECT * INTO copy FROM t'],
  ['WITH gone AS (DELETE FROM t RETURNING *) SELECT * FROM gone'],
  ['EXPLAIN ANALYZE SELECT 1'],
  ['SELECT /*! SQL_CALC_FOUND_ROWS */ 1', 'mysql'],
  ["SELECT 'a\\', charge(), '", 'postgres'],
  ['SELECT @n := @n + 1', 'mysql'],
  ['SELECT last_insert_id()', 'mysql'],
  [''],
])('runs once: %s', (sql, engine = undefined) => {
  expect(isReplaySafeSql(sql, engine)).toBe(false)
})
