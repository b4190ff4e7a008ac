import { expect, test } from 'vitest'
import { heldInSession } from './held-in-session'

test.each([
  ['postgres', 'CREATE TEMP TABLE goods (a int)', 'temporary table goods'],
  ['postgres', 'CREATE TABLE pg_temp.goods (a int)', 'temporary table goods'],
  ['postgres', 'CREATE OR REPLACE TEMPORARY VIEW "Goods" AS SELECT 1', 'temporary view goods'],
  ['postgres', 'SELECT 1 AS a INTO pg_temp.goods', 'temporary table goods'],
  ['postgres', '(SELECT 1 AS a INTO TEMP goods)', 'temporary table goods'],
  ['postgres', 'DO $$ BEGIN CREATE TEMP TABLE goods (a int); END $$', 'temporary table goods'],
  ['postgres', 'PREPARE one AS SELECT 1', 'prepared statement one'],
  ['postgres', `SELECT pg_advisory_lock(hashtext('a'))`, `lock hashtext('a')`],
  ['sqlite', 'CREATE TABLE temp.goods (a)', 'temporary table goods'],
  ['sqlite', `CREATE TEMP TABLE 'goods' (a)`, 'temporary table goods'],
  ['sqlite', 'CREATE TEMP TRIGGER t AFTER INSERT ON a BEGIN SELECT 1; END', 'temporary trigger t'],
  ['duckdb', 'CREATE OR REPLACE VIEW main.goods AS SELECT 1', 'temporary view goods'],
  ['mysql', '/*!40000 CREATE TEMPORARY TABLE goods (a int) */', 'temporary table goods'],
  ['mysql', 'SET STATEMENT a = 1 FOR CREATE TEMPORARY TABLE b.c (a int)', 'temporary table b.c'],
  ['mysql', 'IF a THEN CREATE TEMPORARY TABLE goods (a int); END IF', 'temporary table goods'],
  ['mysql', `SELECT GET_LOCK('a', 5)`, `lock 'a'`],
])('on %s, the session keeps: %s', (engine, sql, what) => {
  const held = heldInSession(sql, engine)
  expect(held.map(({ kind, name, isReleased }) => !isReleased && `${kind} ${name}`)).toEqual([what])
})

test.each([
  ['postgres', 'CREATE TABLE goods (a int)'],
  ['postgres', 'CREATE TEMP TABLE goods (a int) ON COMMIT DROP'],
  ['postgres', 'SELECT a INTO goods FROM b'],
  ['postgres', "PREPARE TRANSACTION 'a'"],
  ['postgres', 'ALTER TABLE goods RENAME a TO b'],
  ['postgres', 'SELECT pg_advisory_xact_lock(7)'],
  ['mysql', `CREATE PROCEDURE p() SELECT RELEASE_LOCK('a'), GET_LOCK('b', 1)`],
  ['mysql', 'CREATE TABLE temp.goods (a int)'],
])('on %s, nothing stays behind: %s', (engine, sql) => {
  expect(heldInSession(sql, engine)).toEqual([])
})

// What the statement gives up, and whether that may as well be a table which lasts.
test.each([
  ['postgres', 'DROP TABLE IF EXISTS a, pg_temp.goods', 'temporary table goods', false],
  ['postgres', 'DROP TABLE goods CASCADE', 'temporary table goods', true],
  ['mysql', 'DROP TEMPORARY TABLE goods', 'temporary table goods', false],
  ['mysql', 'DEALLOCATE PREPARE one', 'prepared statement one', undefined],
])('on %s: %s', (engine, sql, what, mayBeOther) => {
  const released = heldInSession(sql, engine).filter(({ isReleased }) => isReleased)
  const found = released.find(({ kind, name }) => `${kind} ${name}` === what)
  expect(found && { mayBeOther: found.mayBeOther }).toEqual({ mayBeOther })
})
