import { expect, test } from 'vitest'
import { withoutServerNames } from '../../../shared/engines/server-operator'
import { filterForValue, filterProblem } from './filter-draft'
import { categorize, defaultOperatorFor, operatorLabel, operatorsFor } from './filter-operators'
import { addTo, buildFilterClauses } from './table-page-sql'

test.each([
  ['character varying(255)', 'text', 'ILIKE'],
  ['timestamp(3) with time zone', 'date', '='],
  ['numeric(10,2)', 'numeric', '='],
  ['text[]', 'array', '='],
  ['jsonb', 'json', 'ILIKE'],
  ['int(11) unsigned', 'numeric', '='], // MySQL
  ['Nullable(DateTime)', 'date', '='], // ClickHouse
  ['tsvector', 'other', '='],
  [undefined, 'other', '='],
])('%s is %s', (type, kind, operator) => {
  expect([categorize(type), defaultOperatorFor(type)]).toEqual([kind, operator])
})

test('a chip names its operator in short', () => {
  const labels = operatorsFor('text').flatMap(({ operators }) =>
    operators.map(({ value }) => operatorLabel(value)),
  )
  expect(labels).toContain('contains')
  expect(labels.join()).not.toContain('(')
})

test.each([
  [undefined, { column: 'a', op: 'IS NULL', value: '' }],
  ['Pick a column', { column: '', op: '=', value: '' }],
  ['Enter a value', { column: 'a', op: 'IN', value: '  ' }],
  ['Enter two values', { column: 'a', op: 'BETWEEN', value: '1,' }],
  [undefined, { column: 'a', op: 'BETWEEN', value: '1 AND 5' }],
  ['Enter one or more values', { column: 'a', op: 'NOT IN', value: ',' }],
] as const)('%s', (problem, draft) => {
  if (problem === undefined) expect(filterProblem(draft)).toBeUndefined()
  else expect(filterProblem(draft)).toContain(problem)
})

test('a blank value is looked for, and not skipped as one that was not typed yet', () => {
  const params: unknown[] = []
  const filters = ['', '  ', null, '7'].map((value, id) => ({
    id: String(id),
    ...filterForValue('a', value),
  }))
  expect(buildFilterClauses(filters, addTo(params)).map(withoutServerNames)).toEqual([
    ...['"a" = ANY ($1)', '"a" = ANY ($2)', '"a" IS NULL', '"a" = $3'],
  ])
  expect(params).toEqual(['{""}', '{"  "}', '7'])
})
