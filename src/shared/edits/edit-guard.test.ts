import { expect, test } from 'vitest'
import { dialectFor } from '../engines/sql-dialect'
import { guardPredicate, planGuard } from './edit-guard'

test.each([
  ['postgres', 'numeric(10,2)', '1', 'eq'],
  ['postgres', 'json', '{}', 'json-cast'],
  ['postgres', '_json', '{}', 'text'],
  ['postgres', 'point', '(1,2)', 'text'],
  ['mysql', 'json', '{}', 'skip'],
  ['duckdb', 'INTEGER', '1', 'skip'],
])('%s compares a %s', (engine, type, value, plan) => {
  expect(planGuard(dialectFor(engine).engine, { type, value })).toBe(plan)
})

test('a comparison holds for NULL', () => {
  const written = (engine: string, type: string) =>
    guardPredicate(dialectFor(engine), { column: 'a', type, value: null }, () => '$3')
  expect(written('mysql', 'int')).toBe('`a` <=> $3')
  expect(written('sqlite', 'REAL')).toMatch(/^\("a" IS \$3 /)
  expect(written('postgres', 'json')).toBe('"a"::jsonb IS NOT DISTINCT FROM $3::jsonb')
})
