import { expect, test } from 'vitest'
import { usesHeld } from './held-in-session'

test.each<[string, string, boolean]>([
  ['postgres', 'SELECT * FROM a JOIN b ON a.x = b.x AND b.y = 1, goods', true],
  ['postgres', 'WITH x AS (TABLE goods) SELECT 1', true],
  ['postgres', 'DELETE FROM a USING goods', true],
  ['postgres', 'SELECT goods FROM a WHERE x AND goods = 1 ORDER BY goods', false],
  ['postgres', 'SELECT * FROM public.goods', false],
  ['postgres', 'SELECT * FROM pg_temp.goods', true],
  ['mysql', 'SELECT * FROM shop.goods', true],
  ['mysql', 'DESCRIBE goods', true],
  ['mysql', 'DROP TABLE goods', true],
  ['mysql', 'DROP TEMPORARY TABLE goods', false],
  ['mysql', 'CREATE TEMPORARY TABLE goods AS SELECT * FROM goods', false],
  ['sqlite', 'UPDATE "goods" SET a = 1', true],
])('on %s, a lost temporary table: %s', (engine, sql, isUsed) => {
  expect(usesHeld('table goods', sql, engine)).toBe(isUsed)
})
