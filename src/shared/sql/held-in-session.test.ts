import { expect, test } from 'vitest'
import { heldInSession, usesHeld } from './held-in-session'

test.each<[string, string, boolean]>([
  ['postgres', 'SELECT * FROM a JOIN b ON a.x = b.x AND b.y = 1, goods', true],
  ['postgres', 'SELECT * FROM a AS one, goods', true],
  ['postgres', 'SELECT * FROM (SELECT 1 FROM a WHERE x) one, goods', true],
  ['postgres', 'SELECT * FROM a WHERE x IN (SELECT 1 FROM b, ONLY goods)', true],
  ['postgres', 'WITH x AS (TABLE goods) SELECT 1', true],
  ['postgres', 'WITH goods AS (SELECT * FROM goods WHERE (a)) SELECT * FROM goods', true],
  ['postgres', 'WITH goods AS (SELECT (1)) SELECT * FROM goods', false],
  ['postgres', 'DELETE FROM a USING goods', true],
  ['postgres', 'CREATE INDEX ON goods (a)', true],
  ['postgres', 'CREATE INDEX ON a USING btree (goods)', false],
  ['postgres', 'CREATE INDEX IF NOT EXISTS goods ON a (b)', false],
  ['postgres', 'COPY a (goods) FROM STDIN', false],
  ['postgres', 'COPY goods (a) FROM STDIN', true],
  ['postgres', 'ALTER TABLE goods ADD a int', true],
  ['postgres', 'ALTER TABLE a ALTER goods SET DEFAULT 1', false],
  ['postgres', 'SELECT goods FROM a WHERE x AND goods = 1 ORDER BY goods', false],
  ['postgres', 'SELECT a.goods FROM a JOIN b ON f(a.x) AND goods = 1 JOIN c USING (goods)', false],
  ['postgres', 'SELECT goods.x FROM a goods, b AS goods, (SELECT 1) goods', false],
  ['postgres', 'SELECT extract(year FROM goods) IS DISTINCT FROM goods FROM a', false],
  ['postgres', 'CREATE TABLE IF NOT EXISTS goods (a int)', false],
  ['postgres', 'CREATE TABLE a (b int, PRIMARY KEY (goods))', false],
  ['postgres', 'CREATE TABLE a (b int, LIKE goods)', true],
  ['postgres', 'ALTER TABLE IF EXISTS goods DROP a', true],
  ['postgres', 'SELECT * FROM goods(1)', false],
  ['postgres', 'DECLARE goods int := 1', false],
  ['postgres', 'SELECT * FROM public.goods', false],
  ['postgres', 'CREATE TABLE a AS TABLE goods', true],
  ['postgres', 'CREATE TABLE a (b int REFERENCES goods)', true],
  ['postgres', 'DELETE FROM a USING (goods JOIN b ON true)', true],
  ['postgres', 'SELECT DISTINCT a FROM b goods, goods', true],
  ['postgres', 'SELECT ARRAY[(SELECT a FROM goods)]', true],
  ['postgres', 'WITH goods AS (SELECT 1) DELETE FROM goods', true],
  ['postgres', 'SELECT 1 FROM a WINDOW b AS (), goods AS () UNION SELECT 2 FROM goods', true],
  ['postgres', 'SELECT 1 FROM a WINDOW goods AS (ORDER BY b)', false],
  ['postgres', `SELECT 1 FROM json_to_recordset('[]') AS a(b int, goods int)`, false],
  ['postgres', 'total := goods + 1', false],
  ['postgres', 'SELECT count(*) INTO goods FROM a', false],
  ['postgres', 'SELECT * FROM pg_temp.goods', true],
  ['mysql', 'SELECT * FROM shop.goods', true],
  ['mysql', 'INSERT INTO a (goods) VALUES (1) ON DUPLICATE KEY UPDATE goods = 2', false],
  ['mysql', 'DELETE goods FROM goods', true],
  ['mysql', 'DELETE goods FROM a goods', false],
  ['mysql', 'REPLACE LOW_PRIORITY goods SELECT 1', true],
  ['mysql', 'SELECT * FROM a JOIN (b, goods) ON b.x', true],
  ['mysql', 'DESCRIBE goods', true],
  ['mysql', 'DROP TABLE goods', true],
  ['mysql', 'DROP TEMPORARY TABLE goods', false],
  ['mysql', 'CREATE TEMPORARY TABLE goods AS SELECT * FROM goods', false],
  ['sqlite', 'UPDATE "goods" SET a = 1', true],
  ['sqlite', 'DELETE FROM a WHERE (b, c) NOT IN goods', true],
  ['sqlite', 'SELECT b IN temp.goods FROM a', true],
  ['sqlite', 'SELECT b IN (goods) FROM a', false],
  ['sqlite', 'CREATE VIEW a AS SELECT * FROM goods', false],
  ['sqlite', 'CREATE VIEW temp.a AS SELECT * FROM goods', true],
  ['sqlite', `INSERT INTO 'goods' SELECT 'x'`, true],
  ['sqlite', `INSERT INTO a VALUES ('from', 'goods') -- don't`, false],
  ['sqlite', 'SELECT * FROM main.goods', false],
  ['duckdb', 'SELECT * FROM main.goods', true],
  ['duckdb', 'SELECT * FROM shelf.goods', false],
  ['duckdb', 'SELECT x.a FROM x: goods', true],
  ['duckdb', `FROM query_table('goods')`, true],
  ['duckdb', `FROM query_table(['a', 'goods'])`, true],
  ['duckdb', 'DELETE FROM a USING (PIVOT goods ON x USING sum(y))', true],
  ['duckdb', 'FROM range(5) a(goods)', false],
  ['duckdb', `FROM query('SELECT 1 FROM goods')`, true],
  ['postgres', `SELECT nextval('goods')`, true],
  ['postgres', `SELECT pg_relation_size('pg_temp."goods"'::regclass)`, true],
  ['postgres', `SELECT nextval('public.goods'), upper('goods')`, false],
  ['mysql', 'INSERT INTO a VALUES (NEXT VALUE FOR goods)', true],
])('on %s, a lost temporary table: %s', (engine, sql, isUsed) => {
  expect(usesHeld('table goods', sql, engine)).toBe(isUsed)
})

test.each([
  ['other.goods', 'SELECT * FROM `Other`.goods', true],
  ['other.goods', 'SELECT * FROM goods', false],
  ['other.goods', 'UPDATE other/* */. `goods` SET a = .5', true],
  ['other.goods', 'DROP TABLE shop.goods', false],
  ['shop.goods', 'DELETE FROM goods', true],
  ['shop.goods', 'SELECT * FROM other.goods', false],
  ['shop.goods', 'DROP TEMPORARY TABLE goods', false],
])('on mysql, a lost temporary table %s, with shop in use: %s', (table, sql, isUsed) => {
  expect(usesHeld(`table ${table}`, sql, 'mysql', 'shop')).toBe(isUsed)
})

test.each([
  ['postgres', 'CREATE TABLE pg_temp.goods (a int)', 'table goods'],
  ['postgres', 'SELECT 1 AS a INTO pg_temp.goods', 'table goods'],
  ['postgres', 'DO $$ BEGIN CREATE TEMP TABLE goods (a int); END $$', 'table goods'],
  ['sqlite', 'CREATE TABLE temp.goods (a)', 'table goods'],
  ['sqlite', `CREATE VIRTUAL TABLE 'temp'.'goods' USING fts5(a)`, 'table goods'],
  ['duckdb', 'CREATE OR REPLACE VIEW main.goods AS SELECT 1', 'table goods'],
  ['sqlite', 'CREATE TEMP TRIGGER t AFTER INSERT ON a BEGIN SELECT 1; END', 'trigger t'],
  ['mysql', '/*!40000 CREATE TEMPORARY TABLE goods (a int) */', 'table goods'],
  ['mysql', 'BEGIN NOT ATOMIC CREATE TEMPORARY TABLE goods (a int); END', 'table goods'],
  ['mysql', 'IF a THEN CREATE TEMPORARY TABLE goods (a int); END IF', 'table goods'],
  ['mysql', 'CREATE TEMPORARY TABLE goods (a int)', 'table shop.goods', 'shop'],
  ['mysql', 'CREATE TEMPORARY TABLE `other`.`my goods` (a int)', 'table other.my goods', 'shop'],
  ['mysql', 'CREATE TEMPORARY TABLE temp . goods (a int)', 'table temp.goods', 'shop'],
])('on %s, the session keeps: %s', (engine, sql, name, database?: string) => {
  expect(heldInSession(sql, engine, database)).toEqual([{ name, isReleased: false }])
})

test('a routine takes and gives back nothing when it is made', () => {
  const sql = `CREATE PROCEDURE p() SELECT RELEASE_LOCK('a'), GET_LOCK('b', 1)`
  expect(heldInSession(sql, 'mysql')).toEqual([])
})
