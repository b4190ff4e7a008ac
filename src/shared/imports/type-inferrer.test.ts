/*
 * Checks the two steps of choosing a column's type: inferColumnTypes proposes the first candidate
 * that fits every value, and keepsValue tells whether a later value would stay as it is in that
 * type. Blank and null cells have no say in the proposal.
 */
import { expect, test } from 'vitest'
import { inferColumnTypes, keepsValue } from './type-inferrer'

// 2147483648 is one more than integer holds, so bigint is the first candidate left.
test.each([
  ['integer', ['1', ' -2147483647 ', '', null]],
  ['bigint', ['1', '2147483648']],
  ['numeric', ['9223372036854775808']],
  ['numeric', ['1.5', '2', '-.5e-3']],
  ['boolean', ['true', 'F', 'yes', 'NO']],
  ['integer', ['1', '0']],
  ['date', ['2024-13-45']],
  ['timestamp', ['2024-01-02 03:04', '2024-01-02T03:04:05.678']],
  ['timestamptz', ['2024-01-02 03:04', '2024-01-02T03:04:05Z']],
  ['uuid', ['A0EEBC99-9c0b-4ef8-bb6d-6bb9bd380a11']],
  ['jsonb', ['{"a":1}', '[]']],
  ['text', ['2024-01-02', '2024-01-02 03:04']],
  ['text', ['007']],
  ['text', ['+4915112345678']],
  ['text', ['1.']],
  ['text', ['1,000']],
  ['text', ['{a}']],
  ['text', ['', null]],
])('%s fits %j', (type, values) => {
  const rows = values.map((value) => [value])
  expect(inferColumnTypes(rows, 1)).toEqual([type])
})

// Words without a digit, such as x, count as kept, because the server refuses those it cannot
// read.
test.each([
  ['integer', ['1', ' 2 ', 'x'], ['01067', '+49', '0x10', '1_000', '5.75', '2147483648']],
  ['numeric', ['1.50', 'NaN', '-Infinity'], ['007.5', '1_0']],
  ['date', ['2024-01-02', 'infinity'], ['2024-01-02 10:15']],
  [
    'timestamp',
    ['2024-01-02 10:15', '2024-01-02'],
    ['2024-01-02 10:15+09', '2024-01-02 10:15 CET'],
  ],
  ['text', ['01067'], []],
])('%s keeps %j, and not %j', (type, kept, changed) => {
  expect(kept.filter((value) => !keepsValue(type, value))).toEqual([])
  expect(changed.filter((value) => keepsValue(type, value))).toEqual([])
})
