/*
 * Checks the name shown for each declared column type, such as POINT, which becomes integer
 * because it contains "int", and null, which gives an empty name.
 */
import { expect, test } from 'vitest'
import { sqliteTypeName } from './type-name'

test.each([
  [null, ''],
  ['VARCHAR(255)', 'text'],
  ['UNSIGNED BIG INT', 'integer'],
  ['BIGINT', 'bigint'],
  ['POINT', 'integer'],
  ['DOUBLE PRECISION', 'real'],
  ['DECIMAL(10,2)', 'numeric'],
  ['DATETIME', 'timestamp'],
  ['BOOLEAN', 'boolean'],
  ['JSONB', 'jsonb'],
  ['blob', 'bytea'],
  ['UUID', 'uuid'],
])('%s is shown as %s', (declared, name) => {
  expect(sqliteTypeName(declared)).toBe(name)
})
