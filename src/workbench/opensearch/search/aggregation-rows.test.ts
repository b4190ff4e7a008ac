/*
 * Checks how a nested aggregation answer becomes a flat list of rows. The table of cases runs
 * flattenAggregations without masking and compares each row as one line of text. The last test
 * passes in the function from documentMasking and looks at the fields themselves.
 */
import { expect, test } from 'vitest'
import { EMPTY_MASK_RULES } from '../../../shared/masking/mask-rules'
import { documentMasking } from '../documents/document-masking'
import { flattenAggregations } from './aggregation-rows'

/**
 * Writes the depth as leading spaces and null as a dash, so ' errors › took | - | - | 2' is a row
 * one level down with neither key nor count.
 */
const rowsOf = (aggregations: unknown) =>
  flattenAggregations(aggregations).map(({ path, key, docCount, value, depth }) =>
    [`${' '.repeat(depth)}${path}`, key, docCount, value].map((cell) => cell ?? '-').join(' | '),
  )

test.each([
  [
    'buckets with figures and buckets of their own',
    {
      status: {
        doc_count_error_upper_bound: 0,
        buckets: [
          {
            key: 200,
            doc_count: 8,
            took: { value: 1.5 },
            days: {
              buckets: [{ key: 1_700_000_000_000, key_as_string: '2023-11-14', doc_count: 8 }],
            },
          },
        ],
      },
    },
    ['status | 200 | 8 | took: 1.5', ' status [200] › days | 2023-11-14 | 8 | -'],
  ],
  [
    'named and composite buckets',
    {
      size: { buckets: { small: { to: 5, doc_count: 1 }, __proto: { doc_count: 2 } } },
      pairs: { buckets: [{ key: { level: 'info', n: null }, doc_count: 3 }] },
    },
    ['size | small | 1 | -', 'size | __proto | 2 | -', 'pairs | {"level":"info","n":null} | 3 | -'],
  ],
  [
    'a filter with an average inside',
    { errors: { doc_count: 10, took: { value: 2 } } },
    ['errors | - | 10 | -', ' errors › took | - | - | 2'],
  ],
  [
    'figures of every kind, and one that has none',
    {
      day: { value: 1, value_as_string: '2023' },
      p: { values: { '50.0': 3, '99.0': null } },
      s: { count: 2, min: 1, max: null, avg: 1.5, sum: 3 },
      none: { value: null },
    },
    [
      ...['day | - | - | 2023', 'p | - | - | 50.0: 3, 99.0: null'],
      's | - | - | count: 2, min: 1, max: null, avg: 1.5, sum: 3',
    ],
  ],
  ['no buckets', { status: { buckets: [] } }, []],
])('%s', (_, aggregations, rows) => {
  // The order counts too: a bucket has to come before the rows found inside it.
  expect(rowsOf(aggregations)).toEqual(rows)
})

// The address must be masked in two places, as the key of its bucket and inside the path of the
// row below.
test('an audience sees no address, not even in a path, and every price', () => {
  const price = { value: 4_155_552_671.25 }
  // An aggregation with buckets of its own gets a separate row, and that row's path quotes the
  // outer key.
  const levels = { buckets: [{ key: 'info', doc_count: 1 }] }
  const buckets = [{ key: 'ada@x.org', doc_count: 1, price, levels }]
  const { shown } = documentMasking({ active: true, style: 'initial', rules: EMPTY_MASK_RULES })
  const rows = flattenAggregations({ people: { buckets } }, shown)
  expect(rows.map(({ path, key, value }) => [path, key, value])).toEqual([
    ['people', 'a•••@x.org', 'price: 4155552671.25'],
    ['people [a•••@x.org] › levels', 'info', null],
  ])
})
