import { expect, test } from 'vitest'
import { comesToHeld, givenComputedNames, mayMeanSequence } from './hidden-uses'

test.each([
  [`SELECT clear_out('goods')`, true],
  [`SELECT clear_out('parts, goods')`, true],
  [`SELECT clear_out('"goods" WHERE id > 5')`, true],
  [`SELECT * FROM crosstab('SELECT a, b, c FROM goods ORDER BY 1') AS t(a int)`, true],
  ['SELECT clear_out($$goods$$)', true],
  ['DO $$ BEGIN EXECUTE $x$DELETE FROM goods$x$; END $$', true],
  [
    'DO $$ DECLARE goods int := 0; BEGIN goods := goods + 1; IF goods > 0 THEN RETURN; END IF; END $$',
    false,
  ],
  ['DELETE FROM U&"g\\006fods"', true],
  [`DELETE FROM U&"g!006fods" UESCAPE '!'`, true],
  [`SELECT add_note('We sold all goods')`, false],
  [`SELECT pg_advisory_lock(hashtext('goods')), pg_notify('goods', 'goods')`, false],
  [`SELECT soundex(name) = soundex('goods'), data @> hstore('kind', 'goods') FROM log`, false],
  [`CREATE TYPE kind AS ENUM ('goods')`, false],
  [`CREATE TABLE log (kind text DEFAULT ('goods') CHECK (kind IN ('goods')))`, false],
  [`CREATE SERVER shop FOREIGN DATA WRAPPER postgres_fdw OPTIONS (dbname 'goods')`, false],
  [`COMMENT ON COLUMN goods.id IS 'x'`, true],
  [`COMMENT ON COLUMN log.goods IS 'x'`, false],
])('a lost temporary table of PostgreSQL: %s', (sql, isUsed) => {
  expect(comesToHeld('held table goods', sql, 'postgres', undefined)).toBe(isUsed)
})

test.each([
  ['SELECT wipe(relname) FROM pg_class', ['wipe']],
  [`SELECT public."wipe"('go' || 'ods')`, ['wipe']],
  [`SELECT wipe('log', 5, null), wipe(t => 'log'::text), lower(name) FROM log`, []],
  [`DO $$ BEGIN PERFORM wipe(name) FROM log; END $$`, ['wipe']],
  [`DO $$ BEGIN EXECUTE 'DELETE FROM ' || one; END $$`, ['do']],
  [`DO $$ BEGIN EXECUTE format('DELETE FROM %I WHERE id = $1', 'log') USING n; END $$`, []],
])('what is given a computed name: %s', (sql, given) => {
  expect(givenComputedNames(sql, ['wipe', 'do'])).toEqual(given)
})

test.each([`SELECT setval('goods_id_seq', 1)`, 'ALTER SEQUENCE goods_id_seq RESTART'])(
  'the numbers of a lost temporary table are not taken from another one: %s',
  (set) => {
    expect(mayMeanSequence('CREATE TEMP TABLE goods (id serial)', set)).toBe(true)
    expect(mayMeanSequence('CREATE TEMP TABLE goods (id int)', set)).toBe(false)
    expect(mayMeanSequence('CREATE TEMP TABLE parts (id serial)', set)).toBe(false)
  },
)
