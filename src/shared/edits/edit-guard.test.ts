import { expect, test } from 'vitest'
import { dialectFor } from '../engines/sql-dialect'
import { guardPredicate, planGuard } from './edit-guard'

test.each([
  ['postgres', 'numeric(10,2)', '1', 'eq'],
  ['postgres', 'json', '{}', 'json-cast'],
  ['postgres', '_json', '{}', 'text'],
  ['postgres', 'point', '(1,2)', 'text'],
  ['mysql', 'json', '{}', 'text'],
  ['mysql', 'date', '2024-02-29', 'eq'],
  ['mysql', 'datetime', '2023-02-29 00:00:00', 'text'],
  ['duckdb', 'INTEGER', '1', 'skip'],
])('%s compares a %s', (engine, type, value, plan) => {
  expect(planGuard(dialectFor(engine).engine, { type, value })).toBe(plan)
})

test('what an interrupted commit may have saved counts too, where it can be compared', () => {
  const written = (orValue: string) => {
    const params: unknown[] = []
    const write = (value: unknown) => `$${params.push(value)}`
    const guard = { column: 'a', type: 'json', value: '1', orValue }
    return [guardPredicate(dialectFor('postgres'), guard, write), ...params]
  }
  const is = (place: string) =>
    `"a"::pg_catalog.jsonb OPERATOR(pg_catalog.=) ${place}::pg_catalog.jsonb`
  expect(written('2')).toEqual([`(${is('$1')} OR ${is('$2')})`, '1', '2'])
  expect(written('"\\u0000"')).toEqual([undefined])
})

test('a comparison holds for NULL', () => {
  const written = (engine: string, type: string) =>
    guardPredicate(dialectFor(engine), { column: 'a', type, value: null }, () => '$3')
  expect(written('mysql', 'int')).toBe('`a` <=> $3')
  expect(written('sqlite', 'REAL')).toMatch(/^\("a" IS \$3 /)
  expect(written('postgres', 'json')).toBe('"a"::pg_catalog.text IS NULL')
})
