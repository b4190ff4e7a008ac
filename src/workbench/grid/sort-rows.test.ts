/*
 * Checks the row order for many column types, ascending and descending, on rows of a single
 * column. Each case lists its values in the expected ascending order, and the test feeds them in
 * reversed, so that an order left untouched would fail.
 */
import { expect, test } from 'vitest'
import { sortRowsWithIndex } from './sort-rows'

const sorted = (values: unknown[], typeName: string, direction: 'asc' | 'desc' = 'asc') =>
  sortRowsWithIndex(
    values.map((value) => [value]),
    { index: 0, direction },
    typeName,
  ).map(({ row }) => row[0])

// The two 20-digit decimals become the same floating-point number, so only the comparison digit by
// digit can tell them apart. The moments 44.10034 and 44.1004 likewise share a millisecond and are
// told apart by their fractions.
test.each<[string, string, unknown[]]>([
  [
    'decimals of any length',
    'numeric',
    ['-10.5', '-2', '12345678901234567889', '12345678901234567890'],
  ],
  ['decimals of other engines', 'Nullable(Decimal(18, 2))', ['-10.50', '-2.00', '9.00', '10.00']],
  ['numbers among infinities', 'float8', [-Infinity, -1, 2.5, 1e21, Infinity, NaN]],
  ['the same as texts', 'numeric', ['-Infinity', '-1e-7', '0.1', 9, '10', 'Infinity', 'NaN']],
  ['money', 'money', ['-$1,200.00', '-$5.00', '$0.99', '$999.00', '$1,000.00']],
  ['numbers and words in one column', 'integer', [-3, 10, '9007199254740993', '1 or so', 'a']],
  ['times of day', 'time', ['-10:00:00', '-09:00:00', '09:00:00.25', '09:00:00.5', '100:00:00']],
  ['times in zones', 'timetz', ['12:00:00+05:30', '08:00:00+00', '07:00:00-02']],
  [
    'the ends of the calendar',
    'date',
    ['-infinity', '0100-01-01 BC', '0044-03-15 (BC)', '0001-01-01', '12026-01-01', 'infinity'],
  ],
  [
    'moments, finer than a millisecond',
    'timestamptz',
    [
      '2026-05-04 09:12:44+00',
      '2026-05-04T09:12:44.099Z',
      '2026-05-04 09:12:44.10034+00',
      '2026-05-04 09:12:44.1004+00',
      '2026-05-04 11:12:45+02',
    ],
  ],
  [
    'spans of time',
    'interval',
    [
      ...['-1 days', '-00:00:00.5', '02:00:00', '1 day', '1 day 00:00:00.25', '10 days'],
      ...['1 mon', '1 mon 1 day', '2 months', '1 year -2 mons', '1 year'],
    ],
  ],
  ['texts with numbers', 'text', ['a2', 'a10', 'b1']],
  ['truth', 'bool', [false, true]],
])('%s', (_, typeName, ascending) => {
  const mixed = [null, ...ascending.toReversed(), undefined]
  const [first, ...rest] = mixed
  // Null and undefined compare as equal and go last, keeping their input order. Moving null behind
  // undefined here therefore turns them round in the result, while the descending sort below,
  // given null first, ends with null, undefined.
  expect(sorted([...rest, first], typeName)).toEqual([...ascending, undefined, null])
  expect(sorted(mixed, typeName, 'desc')).toEqual([...ascending.toReversed(), null, undefined])
})

test('equal values keep the order of the result', () => {
  const values = ['10.50', '007', '10.5', '7', '-0.00', '0']
  // 10.50 and 10.5 differ as texts but not in value, so neither may overtake the other; the same
  // holds for -0.00 and 0.
  expect(sorted(values, 'numeric')).toEqual(['-0.00', '0', '007', '7', '10.50', '10.5'])
})
