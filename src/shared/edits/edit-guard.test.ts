import { expect, test } from 'vitest'
import { dialectFor } from '../engines/sql-dialect'
import { guardPredicate, MAX_GUARD_CHARS, planGuard } from './edit-guard'

test.each([
  ['postgres', 'numeric(10,2)', '1', 'eq'],
  ['postgres', 'json', '{}', 'json-cast'],
  ['postgres', '_json', '{}', 'skip'],
  ['postgres', 'point', '(1,2)', 'skip'],
  ['postgres', 'text', 'x'.repeat(MAX_GUARD_CHARS + 1), 'skip'],
  ['mysql', 'varchar(255)', 'a', 'eq'],
  ['mysql', 'varbinary(16)', 'a', 'skip'],
  ['mysql', 'varchar(255)', '\\x00', 'skip'],
  ['sqlite', 'Double Precision', '1.5', 'skip'],
  ['duckdb', 'INTEGER', '1', 'skip'],
])('%s compares a %s', (engine, type, value, plan) => {
  expect(planGuard(engine, { type, value })).toBe(plan)
  expect(planGuard(engine, { type, value, noEquality: true })).toBe('skip')
})

test('a comparison holds for NULL', () => {
  const written = (engine: string, plan: 'eq' | 'json-cast' = 'eq') =>
    guardPredicate(dialectFor(engine), 'a', plan, '$3')
  expect(written('mysql')).toBe('`a` <=> $3')
  expect(written('sqlite')).toBe('("a" IS $3 OR CAST("a" AS TEXT) IS $3)')
  expect(written('postgres', 'json-cast')).toBe('"a"::jsonb IS NOT DISTINCT FROM $3::jsonb')
})
