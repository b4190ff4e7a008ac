import { expect, test } from 'vitest'
import { sortRowsWithIndex } from './sort-rows'

const sorted = (values: unknown[], typeName: string, direction: 'asc' | 'desc' = 'asc') =>
  sortRowsWithIndex(
    values.map((value) => [value]),
    { index: 0, direction },
    typeName,
  ).map(({ row }) => row[0])

test.each<[string, string, unknown[]]>([
  [
    'decimals of any length',
    'numeric',
    ['-10.5', '-2', '12345678901234567889', '12345678901234567890'],
  ],
  ['decimals of other engines', 'Nullable(Decimal(18, 2))', ['-10.50', '-2.00', '9.00', '10.00']],
  ['numbers among infinities', 'float8', [-Infinity, -1, 2.5, 1e21, Infinity]],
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
  ['texts with numbers', 'text', ['a2', 'a10', 'b1']],
  ['truth', 'bool', [false, true]],
])('%s', (_, typeName, ascending) => {
  const mixed = [null, ...ascending.toReversed(), undefined]
  const [first, ...rest] = mixed
  expect(sorted([...rest, first], typeName)).toEqual([...ascending, undefined, null])
  expect(sorted(mixed, typeName, 'desc')).toEqual([...ascending.toReversed(), null, undefined])
})

test('equal values keep the order of the result', () => {
  const values = ['10.50', '007', '10.5', '7', '-0.00', '0']
  expect(sorted(values, 'numeric')).toEqual(['-0.00', '0', '007', '7', '10.50', '10.5'])
})
