import { expect, test } from 'vitest'
import { endsTransaction, writeTarget } from './write-target'

test.each([
  ['UPDATE ONLY "My Schema"."T" SET a = 1', { schema: 'My Schema', table: 'T' }],
  ['delete from "a.b" where id = 1', { table: 'a.b' }],
  ['TRUNCATE TABLE crm . users', { schema: 'crm', table: 'users' }],
  ['ALTER TABLE `db`.events DELETE WHERE 1', { schema: 'db', table: 'events' }],
  ['DELETE FROM `my-events` WHERE 1', { table: 'my-events' }],
  ['DELETE FROM db.größe WHERE 1', undefined],
  ['INSERT INTO TABLE t SELECT 1', { table: 't' }],
  ['ALTER TABLE IF EXISTS t DELETE WHERE 1', { table: 't' }],
  ['INSERT INTO FUNCTION s3(a) SELECT 1', undefined],
  ['-- why\nINSERT INTO t VALUES (1)', undefined],
  ['SELECT 1', undefined],
])('%s writes to %o', (sql, target) => {
  expect(writeTarget(sql)).toEqual(target)
})

test('only statements that end a transaction do', () => {
  const texts = [
    '/* x */ COMMIT',
    '-- y\nend;',
    'PREPARE TRANSACTION $$a$$',
    'PREPARE p AS SELECT 1',
  ]
  expect([...texts, 'endless'].map(endsTransaction)).toEqual([true, true, true, false, false])
})
