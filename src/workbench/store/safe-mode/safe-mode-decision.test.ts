/*
 * Checks which SQL texts may run at once, which need a confirmation and which are refused, for
 * each safe mode level, with and without the production tag, and on several engines. Most cases
 * are rows of a table that pass through one helper, which fills in the rest of the question, calls
 * the real decision and reduces its answer to one word. The test of routines calls the decision
 * directly, because it has to hand over a list of them. The last table checks another function,
 * which names the kind of a ClickHouse mutation. No state is shared, so the tests can run in any
 * order.
 */
import { expect, test } from 'vitest'
import { processorTime } from '../../../../tests/support/processor-time'
import type { SafeModeLevel } from '../../../shared/settings/settings-shape'
import { clickhouseMutation } from './clickhouse-mutation'
import { safeModeDecision } from './safe-mode-decision'

/**
 * Returns 'run', 'refuse', or the reason of a confirmation, so 'prod' and 'safe-mode' both mean
 * that the user is asked. The message of a refusal is dropped, so a change to its wording fails
 * nothing here. Without options the question is about an untagged Postgres connection that may
 * write.
 */
function verdict(
  sql: string,
  level: SafeModeLevel,
  { prodTagged = false, force = false, engine = 'postgres', isReadOnly = false } = {},
): string {
  const decision = safeModeDecision({ sql, engine, level, prodTagged, force, isReadOnly })
  return decision.kind === 'confirm' ? decision.reason : decision.kind
}

/**
 * The order counts: the arrays of expected verdicts below list their five results in this order,
 * so the last one belongs to 'read-only'. A level put in between shifts them all.
 */
const levels = ['off', 'confirm-dangerous', 'confirm-writes', 'confirm-all', 'read-only'] as const

// A DELETE with a WHERE destroys, so the tag asks about it, but untagged 'confirm-dangerous' lets
// it run, since the danger 'delete' alone isn't enough there. In the last row the second WHERE
// stands in a comment, so that DELETE takes every row and 'confirm-dangerous' asks. A text without
// statements runs even at 'confirm-all', which needs at least one.
test.each<[string, string[], string[]]>([
  // For each level: the verdict without the prod tag, then with it.
  [' -- nothing\n;', Array(5).fill('run'), Array(5).fill('run')],
  [
    'SELECT count(*) FROM t',
    ['run', 'run', 'run', 'safe-mode', 'run'],
    ['run', 'run', 'run', 'safe-mode', 'run'],
  ],
  ['BEGIN', ['run', 'run', 'run', 'safe-mode', 'run'], ['run', 'run', 'run', 'safe-mode', 'run']],
  [
    'UPDATE t SET a = 1 WHERE id = 1',
    ['run', 'run', 'safe-mode', 'safe-mode', 'refuse'],
    ['run', 'run', 'safe-mode', 'safe-mode', 'refuse'],
  ],
  [
    'SELECT 1; DELETE FROM t WHERE id = 1',
    ['run', 'run', 'safe-mode', 'safe-mode', 'refuse'],
    ['prod', 'prod', 'prod', 'prod', 'refuse'],
  ],
  [
    'DELETE FROM t WHERE id = 1; DELETE FROM t -- WHERE id = 1',
    ['run', 'safe-mode', 'safe-mode', 'safe-mode', 'refuse'],
    ['prod', 'prod', 'prod', 'prod', 'refuse'],
  ],
])('%s', (sql, untagged, tagged) => {
  expect(levels.map((level) => verdict(sql, level))).toEqual(untagged)
  // The tag never softens a refusal: level 'read-only' is decided before the tag is looked at, so
  // the fifth result is the same in both arrays.
  expect(levels.map((level) => verdict(sql, level, { prodTagged: true }))).toEqual(tagged)
})

test('what a read-only connection refuses anyway needs no question, but a routine may write', () => {
  const onReadOnly = { prodTagged: true, isReadOnly: true }
  expect(verdict('DROP TABLE t', 'confirm-dangerous', onReadOnly)).toBe('run')
  const upsert = 'INSERT INTO t (id) VALUES (1) ON CONFLICT (id) DO UPDATE SET id = 2'
  expect(verdict(upsert, 'confirm-dangerous', onReadOnly)).toBe('run')
  // CALL is matched as a word of the statement, and that keeps the question alive although the
  // connection is read-only. DROP has no such word, so it counts as harmless there.
  expect(verdict('CALL close_year()', 'confirm-dangerous', onReadOnly)).toBe('prod')
  // A read-only connection silences only the questions about destroying. 'confirm-all' counts
  // statements, and here there is one.
  expect(verdict('SELECT 1', 'confirm-all', onReadOnly)).toBe('safe-mode')
})

// With an empty text there is no statement to judge, so `force` alone must bring about the
// question. 'confirm-dangerous' looks only at statements, which is why it still runs untagged,
// while the production tag asks even at 'off'.
test('a commit of edits counts as a write although its text is empty', () => {
  const force = true
  const untagged = ['run', 'run', 'safe-mode', 'safe-mode', 'refuse']
  expect(levels.map((level) => verdict('', level, { force }))).toEqual(untagged)
  const tagged = ['prod', 'prod', 'prod', 'prod', 'refuse']
  expect(levels.map((level) => verdict('', level, { force, prodTagged: true }))).toEqual(tagged)
})

// A plain EXPLAIN doesn't execute the query, so an unknown function in it is no matter, but
// ANALYZE does execute it. Quoted names and schemas other than pg_catalog are asked about even
// where the bare name is known, and words such as IN and AND before a parenthesis are no calls.
test.each([
  ['refuse', `SELECT nextval('s')`],
  ['refuse', `SELECT pg_catalog.lo_unlink(1)`],
  ['refuse', 'SET default_transaction_read_only = off'],
  ['refuse', 'BEGIN -- \r; DELETE FROM t'], // the server ends the comment at the lone carriage return
  ['safe-mode', 'SELECT my_func()'],
  ['safe-mode', 'SELECT public.st_area(g) FROM t'],
  ['safe-mode', 'SELECT "now"()'],
  ['safe-mode', 'SELECT "mine".now()'],
  ['safe-mode', 'SELECT é()'],
  ['safe-mode', 'EXPLAIN ANALYZE SELECT my_func()'],
  ['run', 'EXPLAIN SELECT my_func()'],
  ['run', 'SELECT pg_catalog.now(), st_area(g) FROM t WHERE a IN (1) AND (b)'],
  ['run', 'SHOW work_mem'],
])('at level read-only: %s for %s', (expected, sql) => {
  expect(verdict(sql, 'read-only')).toBe(expected)
})

// Only names are compared, in small letters and without their arguments: `Broadcast` meets the
// volatile routine 'broadcast' and asks. 'lower' is known not to be volatile, so it is left out of
// the comparison. A routine whose volatility is unknown would count as one that may write.
test('at level read-only, a function that is called like one of the server is asked about', () => {
  const routine = {
    schema: 'public',
    kind: 'function',
    args: 'text',
    returns: 'text',
    oid: 1,
  } as const
  const routines = [
    { ...routine, name: 'broadcast', isVolatile: true },
    { ...routine, name: 'lower', isVolatile: false },
  ]
  const question = { level: 'read-only', prodTagged: false, force: false, routines } as const
  expect(safeModeDecision({ ...question, sql: "SELECT Broadcast('news')" }).kind).toBe('confirm')
  expect(safeModeDecision({ ...question, sql: "SELECT lower('A'), upper('a')" }).kind).toBe('run')
})

test.each([
  ['refuse', 'mysql', 'SELECT NEXT VALUE FOR s'],
  ['safe-mode', 'mysql', 'SHOW TABLES WHERE f()'],
  ['safe-mode', 'mysql', 'EXPLAIN SELECT * FROM (SELECT f()) x'], // MariaDB reads the inner rows for its plan
  ['safe-mode', 'mysql', 'SET @x = f()'],
  ['refuse', 'clickhouse', 'USE d PARALLEL WITH INSERT INTO t SELECT 1'],
  ['refuse', 'sqlite', 'PRAGMA user_version = 5'],
  ['refuse', 'sqlite', 'PRAGMA wal_checkpoint'],
  ['refuse', 'sqlite', 'PRAGMA journal_mode = DELETE'],
  ['refuse', 'sqlite', 'PRAGMA query_only = 0'],
  ['run', 'mysql', "SHOW INDEX FROM t WHERE Key_name = 'a'"],
  ['run', 'mysql', 'DESCRIBE t'],
  ['run', 'mysql', 'USE shop'],
  ['run', 'mysql', "SELECT DATABASE(), DATE_FORMAT(day, '%Y') FROM t"],
  ['run', 'clickhouse', 'DESCRIBE TABLE t'],
  ['run', 'clickhouse', 'SELECT toStartOfHour(at), uniq(id) FROM t GROUP BY 1'],
  ['run', 'sqlite', "PRAGMA table_info('t')"],
  ['run', 'sqlite', 'PRAGMA foreign_keys = ON; PRAGMA busy_timeout(5000)'],
  ['run', 'duckdb', "SELECT * EXCLUDE (a) FROM read_csv('t.csv')"],
  ['run', 'postgres', 'WITH RECURSIVE r (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM r) TABLE r'],
  ['safe-mode', 'postgres', 'SELECT * FROM f (a) AS (b int)'],
  ['safe-mode', 'postgres', 'SELECT a OPERATOR(public.=) b FROM t'],
  ['run', 'postgres', 'SELECT a OPERATOR(pg_catalog.=) b FROM t'],
  ['run', 'postgres', 'EXPLAIN (ANALYZE, BUFFERS) SELECT 1'],
])('at level read-only: %s on %s for %s', (expected, engine, sql) => {
  expect(verdict(sql, 'read-only', { engine })).toBe(expected)
})

test.each([
  ['prod', '/*!40000 drop table t */'],
  ['prod', '/*! truncate table t */'],
  ['prod', "/*M!100100 /* it's */ DELETE FROM t */"],
  ['prod', 'ALTER TABLE t /*!50000 DROP */ COLUMN a'],
  ['prod', 'SET STATEMENT max_statement_time = 1 FOR DROP TABLE t'],
  ['prod', "SET STATEMENT lc_time_names = substring('de' FOR 2) FOR DROP TABLE t"],
  ['prod', 'BEGIN NOT ATOMIC DELETE FROM t; END'],
  ['run', 'SET STATEMENT max_statement_time = 1 FOR SELECT * FROM t FOR UPDATE'],
  ['prod', 'ANALYZE FORMAT=JSON DELETE FROM t'],
  ['run', '/*!40101 SET NAMES utf8 */'],
  ['run', "SELECT '/*! drop table t */'"],
])('on production MySQL: %s for %s', (expected, sql) => {
  expect(verdict(sql, 'off', { engine: 'mysql', prodTagged: true })).toBe(expected)
})

// SET and BEGIN usually pass as session statements. SET PASSWORD, global variables and BEGIN NOT
// ATOMIC are excepted, because they reach beyond the session or carry other statements. An unknown
// function in a SET only leads to a question.
test.each([
  ['refuse', 'SET STATEMENT max_statement_time = 60 FOR DELETE FROM t WHERE id = 3'],
  ['refuse', "SET STATEMENT max_statement_time = substring('60' FOR 2) FOR DROP TABLE t"],
  ['refuse', "SET PASSWORD = 'x'"],
  ['refuse', 'SET @@global.max_connections = 5'],
  ['refuse', 'BEGIN NOT ATOMIC DELETE FROM t; END'],
  ['safe-mode', 'SET @x = f()'],
  ['safe-mode', 'SET STATEMENT max_statement_time = f() FOR SELECT 1'],
  ['run', 'SET STATEMENT max_statement_time = 60 FOR SELECT count(*) FROM t'],
  ['run', "SET @x = concat('a', 'b'), time_zone = '+00:00'"],
  ['run', 'BEGIN'],
  ['run', 'DESCRIBE t'],
  ['refuse', 'DESC ANALYZE DELETE FROM t'],
])('at level read-only on MariaDB: %s for %s', (expected, sql) => {
  expect(verdict(sql, 'read-only', { engine: 'mysql' })).toBe(expected)
})

test('at level read-only on ClickHouse, questions about tables run', () => {
  for (const sql of ['DESCRIBE TABLE t', 'EXISTS TABLE t', 'EXISTS t', 'DESCRIBE (SELECT 1)']) {
    // The text is passed along as the message, so that a failure within the loop tells which
    // statement it was.
    expect(verdict(sql, 'read-only', { engine: 'clickhouse' }), sql).toBe('run')
  }
})

// A statement with an unknown first word asks too, so new syntax errs towards a question. A view
// with REFRESH and TO replaces the rows of its target at each refresh, unlike one with APPEND,
// which the next table lets run.
test.each([
  ...[
    'ALTER TABLE events DELETE IN PARTITION 202611 WHERE id = 1',
    'ALTER TABLE t (DELETE WHERE 1)',
  ],
  ...['REPLACE TABLE t (id Int8) ORDER BY id', 'EXCHANGE TABLES a AND b', 'RENAME TABLE a TO b'],
  ...[
    'DETACH TABLE t',
    'ALTER TABLE t MODIFY TTL at + INTERVAL 1 DAY',
    "ALTER TABLE t MODIFY COLUMN a COMMENT 'x' TTL at + INTERVAL 1 DAY",
    'OPTIMIZE TABLE t DEDUPLICATE',
  ],
  ...[
    'ALTER TABLE t ADD COLUMN a Int8, CLEAR COLUMN b',
    'ALTER TABLE t REPLACE PARTITION 1 FROM b',
  ],
  ...[`WITH 1 AS a INSERT INTO FUNCTION file('x.csv') SELECT a`, 'SYSTEM SHUTDOWN', 'UNHEARD OF t'],
  ...['CREATE TABLE a (id Int8) ORDER BY id PARALLEL WITH DROP TABLE b', 'DROP TABLE t'],
  'CREATE MATERIALIZED VIEW v REFRESH EVERY 1 HOUR TO t AS SELECT 1 AS id',
])('on production ClickHouse, the user is asked about %s', (sql) => {
  expect(verdict(sql, 'off', { engine: 'clickhouse', prodTagged: true })).toBe('prod')
})

// These guard against needless questions: commas within brackets or between settings begin no new
// command, DROP MARK CACHE loses no data, and the TO of WITH FILL names no target table.
test.each([
  ...[
    'SELECT 1',
    'DESCRIBE TABLE t',
    'INSERT INTO t VALUES (1)',
    'CREATE TABLE t (id Int8) ORDER BY id',
  ],
  ...['ALTER TABLE t ADD COLUMN a Array(Int8) DEFAULT [1, 2], ADD INDEX i (a, b) TYPE minmax'],
  ...['ALTER TABLE t MODIFY COLUMN a CODEC(ZSTD(3)), MODIFY COLUMN b REMOVE COMMENT'],
  ...[`ALTER TABLE "t" ON CLUSTER '{c}' MODIFY SETTING a = 1, b = 2`, 'OPTIMIZE TABLE t FINAL'],
  ...['SYSTEM FLUSH LOGS', 'SYSTEM DROP MARK CACHE', 'GRANT SELECT ON t TO ann', '-- nothing'],
  'CREATE MATERIALIZED VIEW v TO t AS SELECT 1 AS id',
  'CREATE MATERIALIZED VIEW v REFRESH AFTER 1 DAY APPEND TO t AS SELECT 1 AS id',
  'CREATE MATERIALIZED VIEW v REFRESH EVERY 1 DAY ORDER BY id AS SELECT 1 AS id ORDER BY id WITH FILL TO 9',
])('on production ClickHouse, nobody is asked about %s', (sql) => {
  expect(verdict(sql, 'off', { engine: 'clickhouse', prodTagged: true })).toBe('run')
})

test('a name in backquotes is a call too, and a long word takes no time', () => {
  expect(verdict('SELECT `my_func`()', 'read-only', { engine: 'mysql' })).toBe('safe-mode')
  // The clock must start before the verdict. The word has 200,000 hex digits, so a pattern that
  // began anew at each of them and read to the end would take some 20 billion steps.
  const spent = processorTime()
  expect(verdict(`SELECT 0x${'ab'.repeat(100_000)}`, 'read-only', { engine: 'mysql' })).toBe('run')
  expect(spent()).toBeLessThan(2_000)
})

// The mutation is found behind another statement, a comment, ON CLUSTER or an earlier command in
// parentheses. Words within a quoted name or a string don't count, so the last row expects null.
test.each([
  ['alter-update', 'ALTER TABLE t ON CLUSTER c UPDATE x = 1 WHERE y = 2'],
  ['alter-delete', 'SELECT 1; /* and */ ALTER TABLE t DELETE WHERE y = 2'],
  ['alter-delete', 'ALTER TABLE t DELETE IN PARTITION 202611 WHERE y = 2'],
  ['alter-delete', 'ALTER TABLE db.t (ADD COLUMN x Int8), (DELETE WHERE y IN (1, 2))'],
  ['alter-update', 'ALTER TABLE `a update b`(UPDATE x = 1, z = 2 WHERE y = 2)'],
  ['delete', 'DELETE FROM t WHERE y = 2'],
  ['update', 'UPDATE t SET x = 1 WHERE true'],
  [null, `SELECT 'delete from t'; ALTER TABLE t ADD COLUMN x Int8`],
])('ClickHouse mutation %s', (kind, sql) => {
  expect(clickhouseMutation(sql)).toBe(kind)
})
