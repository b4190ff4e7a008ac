/*
 * Checks rows of SQL text against the skeleton, the leading keyword or the verdict expected for
 * them. The first two tables test the reduction itself; those after them test yes-or-no questions
 * about a statement, where one misread quote, comment or parenthesis would turn the answer. Most
 * calls name no engine, and the skeleton functions then read as PostgreSQL; rows that need MySQL's
 * reading pass it. The last test asks only how long the scans take, not what they return.
 */
import { expect, test } from 'vitest'
import { processorTime } from '../../../tests/support/processor-time'
import { isTxnExemptSql } from './is-txn-exempt-sql'
import { looksDestructiveSql } from './looks-destructive-sql'
import { looksLikeWriteSql } from './looks-like-write-sql'
import { findPsqlProblem } from './psql-script'
import { sqlReadOnlyEscapeReason } from './read-only-escape-reason'
import { splitSqlStatements } from './split-statements'
import { leadingKeyword, sqlSkeleton } from './sql-skeleton'
import { unsupportedStatementReason } from './unsupported-statement-reason'

// A dollar-quoted body becomes '' with a blank on either side, hence the blank before the comma in
// the third row. $1 opens no body, since a tag may not begin with a digit, and the $$ behind é
// belongs to that word. Read as a body that never closes, it would swallow f().
test.each([
  [`SELECT 'It''s' AS "Name" -- note`, `select '' as "_"`],
  ["E'a\\'b'", "e''"],
  ['SELECT $x$ a; b $x$, 1', "select '' , 1"],
  ['SELECT $1, `A b`', 'select $1, `a b`'],
  ['SELECT 1 AS é$$, f()', 'select 1 as é$$, f()'],
  ['SELECT 1 -- x\r, f()', 'select 1 , f()'],
])('%j has the skeleton %j', (sql, skeleton) => {
  expect(sqlSkeleton(sql)).toBe(skeleton)
})

// The pattern takes parentheses only when they stand together: in "( (select 1))" a second one
// follows the blank where a letter must come, so the keyword is empty.
test.each([
  ['((SELECT 1))', 'select'],
  ['/* c */ select 1', 'select'],
  ['( (SELECT 1))', ''],
  ['123', ''],
])('%s begins with %j', (sql, keyword) => {
  expect(leadingKeyword(sql)).toBe(keyword)
})

// For 1e5INTO the digits end behind 1, the rest e5INTO splits into the exponent e5 and the word,
// and the skeleton reads "1e5 into". Without that blank INTO would be no word of its own. \N is
// parted in the same way, but only in a reading with executed comments, so the engine must be
// given.
test('a word may follow a number or NULL without a blank', () => {
  for (const sql of ["SELECT 1e5INTO OUTFILE 'f'", "SELECT \\NINTO OUTFILE 'f'"]) {
    expect(looksLikeWriteSql(sql, 'mysql')).toBe(true)
  }
})

// What a server can decide is tried on real ones, beside the guards of read-only sessions.
test.each([
  ['', true],
  ['SELECT * FROM t FOR NO KEY UPDATE', true],
  ['EXPLAIN (ANALYZE false) DELETE FROM t', false],
  ['SELECT 1 -- x\r; DELETE FROM t', true],
  ['SELECT 1 -- x\r\n, 2', false],
])('whether %j writes: %s', (sql, writes) => {
  // Empty text counts as a write. At a lone carriage return PostgreSQL ends the comment, so the
  // DELETE behind it is code; before a line feed both readings agree.
  expect(looksLikeWriteSql(sql)).toBe(writes)
})

// The first keyword does not decide: PREPARE, CREATE INDEX and REINDEX each stand on both sides.
// PostgreSQL refuses VACUUM and CREATE INDEX CONCURRENTLY within a transaction block.
test.each([
  ["PREPARE TRANSACTION 'x'", true],
  ['CREATE INDEX CONCURRENTLY i ON t (a)', true],
  ['ALTER TABLE t DETACH PARTITION p CONCURRENTLY', true],
  ['ALTER DATABASE d SET x = 1', true],
  ['REINDEX SYSTEM d', true],
  ['-- c\nVACUUM', true],
  ['PREPARE q AS SELECT 1', false],
  ['CREATE INDEX i ON t (a)', false],
  ['REINDEX TABLE t', false],
  ['BEGIN NOT ATOMIC DO 1; END', false],
])('whether %j opens no transaction: %s', (sql, exempt) => {
  expect(isTxnExemptSql(sql)).toBe(exempt)
})

// An UPDATE is spared only by a WHERE of its own: one in a subquery, or a column called where,
// does not count. A DELETE destroys even with a WHERE.
test.each([
  ['WITH next AS (SELECT id FROM jobs FOR UPDATE SKIP LOCKED) SELECT * FROM next', false],
  ['WITH x AS (SELECT a.update, a.delete FROM audit a) SELECT * FROM x', false],
  ['WITH x AS (SELECT id FROM jobs FOR UPDATE) DELETE FROM jobs', true],
  ['DELETE FROM t WHERE id = 1', true],
  ['UPDATE t SET a = 1', true],
  ['UPDATE t SET a = 1 WHERE id = 2', false],
  ["UPDATE t SET a = (SELECT id FROM u WHERE name = 'gold')", true],
  ['UPDATE t SET a = (SELECT max(b) FROM u) FROM (VALUES (1)) v WHERE t.id = 2', false],
  ['UPDATE t SET a = t.where RETURNING a AS where', true],
  ['ALTER TABLE t RENAME TO u', true],
  ['ALTER TABLE t ADD COLUMN c int', false],
  ['ALTER TABLE t ALTER price TYPE int', true],
  ['ALTER TABLE ONLY "a b" . t ADD c numeric(5, 2), ALTER COLUMN d SET DATA TYPE date', true],
  [
    'ALTER TABLE s.t ALTER a SET DEFAULT f(1, 2), ALTER COLUMN "b c" SET NOT NULL, OWNER TO ann',
    false,
  ],
  ['ALTER TABLE t ADD CHECK (a IN (1, 2)) NOT VALID, VALIDATE CONSTRAINT c', false],
  ['ALTER TABLE t SET (fillfactor = 70)', false],
  ['ALTER ROLE ann SET search_path = a, b', false],
  ['INSERT INTO t VALUES (1) ON CONFLICT (id) DO UPDATE SET a = 2', true],
  ['INSERT INTO t VALUES (1) ON CONFLICT DO NOTHING', false],
  ["COPY t FROM '/f'", true],
  ["COPY t TO '/f'", false],
  ["COPY (SELECT a FROM t) TO '/f'", false],
  ['WITH x AS (DELETE FROM t RETURNING *) SELECT * FROM x', true],
  ['EXPLAIN ANALYZE DELETE FROM t', true],
  ['EXPLAIN DELETE FROM t', false],
  ['CREATE TABLE n AS WITH d AS (DELETE FROM t RETURNING *) SELECT * FROM d', true],
  ['INSERT INTO n WITH d AS MATERIALIZED (/* all */ DELETE FROM t RETURNING *) TABLE d', true],
  ["COPY (UPDATE ONLY s.t AS x SET a = 1 RETURNING *) TO '/f'", true],
  ['( (WITH d AS (DELETE FROM t RETURNING *) SELECT * FROM d))', true],
  ['EXPLAIN CREATE TABLE n AS WITH d AS (DELETE FROM t RETURNING *) SELECT * FROM d', false],
  ['CREATE TABLE n (update int, set int, delete text)', false],
  ['PREPARE p (int) AS DELETE FROM t', true],
  ['BEGIN NOT ATOMIC DELETE FROM t; END', true],
  ["PREPARE TRANSACTION 'p'", false],
  ["LOAD 'auto_explain'", false],
  ['pg_restore --dbname="shop" "/tmp/shop.dump"', false],
])('whether %j destroys: %s', (sql, destroys) => {
  expect(looksDestructiveSql(sql)).toBe(destroys)
})

test.each([
  ['INSERT INTO t VALUES (1) ON DUPLICATE KEY UPDATE a = 2', true],
  ['REPLACE INTO t VALUES (1)', true],
  ['REPLACE t VALUES (1)', true],
  ['UPDATE t SET `where` = 1', true],
  ['CREATE OR REPLACE DATABASE shop', true],
  ['ALTER TABLE `my shop`.`t` MODIFY price INT', true],
  ['ALTER TABLE t ENGINE = BLACKHOLE', true],
  ["ALTER TABLE t COMMENT = 'x' ENGINE = BLACKHOLE", true],
  ['ALTER TABLE t AUTO_INCREMENT = 5 ENGINE BLACKHOLE', true],
  ['ALTER IGNORE TABLE t ADD UNIQUE (email)', true],
  ['ALTER TABLE cars ADD engine text, ADD COLUMN doors int AFTER engine', false],
  ['ALTER TABLE t ADD INDEX (a, b), ALGORITHM = INPLACE, LOCK = NONE', false],
  ['RESET MASTER', true],
  ["LOAD DATA INFILE 'f' REPLACE INTO TABLE t", true],
  ['IF 1 THEN DELETE FROM t; END IF', true],
  ['/*!50001 DROP TABLE t */', true],
  ['/*!40101 SET NAMES utf8mb4 */', false],
  ['DROP TEMPORARY TABLE IF EXISTS t', false], // which never means another one
  ['CREATE OR REPLACE DEFINER=`a`@`%` SQL SECURITY INVOKER VIEW v AS SELECT 1', false],
  ["LOAD DATA INFILE 'f' INTO TABLE t", false],
  ["SELECT REPLACE(a, 'x', 'y') FROM t", false],
  ['EXPLAIN ANALYZE FORMAT=TREE SELECT 1', false],
])('whether %j destroys on MySQL: %s', (sql, destroys) => {
  expect(looksDestructiveSql(sql, 'mysql')).toBe(destroys)
})

test('no text makes a scan take more than linear time', async () => {
  const repeated = [
    ...[
      "'",
      '"',
      '`',
      '$',
      '$a',
      '$$a',
      '/*',
      '*/',
      '--',
      '-- \r',
      '\\',
      "E''\n",
      "E'' -- \n",
      '[',
    ],
    ...['(', ';', 'explain (', 'explain analyze ', 'on conflict ', 'pragma ', 'settings ', 'set '],
    ...['copy ', 'from ', 'copy t from ', '\\copy ', '\\a', '\\g ', 'u&"_" ', 'vacuum ', '1a', '#'],
  ]
  for (const part of repeated) {
    const sql = part.repeat(100_000 / part.length)
    const spent = processorTime()
    // What opens a piece depends on the engine: [ does so for SQLite, # for MySQL and ClickHouse.
    for (const engine of ['postgres', 'mysql', 'sqlite', 'duckdb', 'clickhouse']) {
      sqlReadOnlyEscapeReason(engine, sql)
    }
    splitSqlStatements(sql)
    looksLikeWriteSql(sql)
    looksDestructiveSql(sql)
    isTxnExemptSql(sql)
    unsupportedStatementReason(sql)
    await findPsqlProblem([sql])
    // A few milliseconds each; quadratic time would be many seconds.
    expect(spent(), `${part} repeated`).toBeLessThan(4_000)
  }
})
