/*
 * Runs single statements through `alteredTables` and compares the whole list of names, in the
 * order in which the statement gives them. One table holds statements whose effect is confined to
 * the tables they name. The other holds those for which the answer must be undefined, so that
 * everything is read again.
 */
import { expect, test } from 'vitest'
import { alteredTables } from './altered-tables'

// Unquoted names fold to lower case on Postgres while quoted ones keep theirs: `Orders` gives
// `orders`, `"Orders"` stays. The CASCADE in `ON DELETE CASCADE` belongs to a foreign key and must
// not count as a cascading drop.
test.each([
  ['CREATE TABLE Orders (id int, ref int REFERENCES other ON DELETE CASCADE)', ['orders']],
  ['-- new\ncreate unlogged table if not exists shop."Orders"(id int);', ['Orders']],
  ['CREATE TABLE copy AS SELECT lower(name), count(*) FROM orders GROUP BY 1', ['copy']],
  ['CREATE OR REPLACE VIEW recent AS SELECT own_function(id) FROM orders', ['recent']],
  ['ALTER TABLE ONLY public.orders ADD COLUMN note varchar(10)', ['orders']],
  ['ALTER TABLE orders RENAME COLUMN id TO key', ['orders']],
  ['DROP TABLE IF EXISTS a, shop.b , "C"', ['a', 'b', 'C']],
  ['CREATE UNIQUE INDEX CONCURRENTLY by_name ON orders (name)', ['orders']],
  ['CREATE INDEX ON orders USING gin (tags)', ['orders']],
])('%s', (sql, names) => {
  expect(alteredTables(sql, 'postgres')).toEqual(names)
})

test('MySQL may have stored a name in lower case', () => {
  expect(alteredTables('DROP INDEX i ON `shop`.`Orders`', 'mysql')).toEqual(['Orders', 'orders'])
})

test.each([
  'DROP TABLE orders CASCADE',
  'ALTER TABLE orders RENAME TO purchases',
  'ALTER TABLE orders SET SCHEMA archive',
  'ALTER TABLE orders ATTACH PARTITION orders_2024 DEFAULT',
  'CREATE TABLE orders_2024 PARTITION OF orders DEFAULT',
  'CREATE TABLE copy AS SELECT make_partitions()',
  'CREATE TABLE copy (id) AS (WITH made AS (SELECT make_partitions()) TABLE made)',
  'CREATE TABLE copy AS EXECUTE prepared',
  'CREATE TABLE größe (id int)',
  'CREATE TABLE "a""b" (id int)',
  'CREATE TABLE a (id int); DROP TABLE b',
  'CREATE /* a */ TABLE b (id int)',
  'ALTER TYPE state RENAME TO status',
  'CREATE SCHEMA shop CREATE TABLE orders (id int)',
  'DROP INDEX by_name',
  'GRANT SELECT (id) ON orders TO reader',
])('may change others: %s', (sql) => {
  // An empty list would not do: it would claim that no table changed.
  expect(alteredTables(sql, 'postgres')).toBeUndefined()
})
