import { expect, test } from 'vitest'
import { describeTableView } from './describe-table-view'
import { mergeHiddenFilterValues } from './hidden-filter-values'
import { validateTableView } from './table-view-check'

const columns = [
  { name: 'id', dataType: 'int4' },
  { name: 'total', dataType: 'numeric' },
  { name: 'placed_at', dataType: 'timestamptz' },
]
const filter = (op: string, value: unknown, column = 'total') => ({
  filters: [{ column, op, value }],
})

test('a view is read as a model writes it, and described for the user', () => {
  const checked = validateTableView(
    {
      columns: ['id', 'id', 'placed_at'],
      limit: 10,
      sort: [{ column: 'placed_at', direction: 'DESC ' }, { column: 'id' }],
      filters: [
        { column: 'total', op: ' between ', value: '1, 5' },
        { column: 'id', op: 'IS NULL', value: 'x' },
        { column: 'total', op: 'not ilike', value: '%9%' },
      ],
    },
    columns,
  )
  expect(checked.ok && describeTableView(checked.view, columns)).toEqual([
    'Columns: id, placed_at',
    'Sort: placed_at newest first, id ascending',
    'Filter: total BETWEEN 1, 5',
    'Filter: id IS NULL',
    'Filter: total NOT ILIKE 9',
    'Limit: 10 rows',
  ])
})

test.each<[string, unknown]>([
  ['The view must be an object.', []],
  ['"columns" must keep at least one column.', { columns: [] }],
  [
    'Unknown column "totl" in "columns". Close names: total. Available columns: id, total, placed_at.',
    { columns: ['totl'] },
  ],
  ['Sort direction for "id" must be', { sort: [{ column: 'id', direction: 'down' }] }],
  ['Unsupported filter operator "~" on "total"', filter('~', 1)],
  ['Filter on "total" with = needs a value.', filter('=', ' ')],
  ['Enter two values: low, high', filter('BETWEEN', '5')], // all rows would be shown
  ['At most 20 filters', { filters: Array(21).fill({}) }],
  ['"limit" must be a whole number from 1 to 1000.', { limit: 1001 }],
])('%s', (error, view) => {
  expect(validateTableView(view, columns)).toEqual({
    ok: false,
    error: expect.stringContaining(error),
  })
})

test('a model that may not see the schema or the data learns neither', () => {
  const unknown = validateTableView({ columns: ['x'] }, columns, { listNames: false })
  expect(unknown).toEqual({ ok: false, error: 'Unknown column "x" in "columns".' })

  const hidden = { column: 'total', op: '=', value: '<hidden>' } as const
  const current = [{ ...hidden, value: '42' }]
  expect(mergeHiddenFilterValues([hidden], current)).toEqual({ ok: true, filters: current })
  expect(mergeHiddenFilterValues([hidden, hidden], current)).toMatchObject({ ok: false })
})
