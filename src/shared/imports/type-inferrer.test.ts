import { expect, test } from 'vitest'
import { inferColumnTypes, isChangedAs } from './type-inferrer'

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

test.each([
  ['integer', '01234 +49151 1_000', '1234 -5 0 12.5 none'],
  ['numeric', '007.50 +1.5', '0.50 -0.5 1e3 NaN'],
  ['boolean', '1 0', 'yes t off'],
  ['date', '2026-01-02T13:45', '2026-01-02 infinity'],
  [
    'timestamp',
    '2026-01-02T10:00+05 2026-01-02T10:00:00.5Z 2026-01-02T10:00CET',
    '2026-01-02T10:00 2026-01-02',
  ],
  ['text', '', '01234'],
])('as %s, these would be stored otherwise: %s', (type, changed, kept) => {
  const isChanged = (texts: string) => texts.split(' ').map((text) => isChangedAs(type, text))
  expect(new Set(isChanged(changed))).toEqual(new Set([changed !== '']))
  expect(new Set(isChanged(kept))).toEqual(new Set([false]))
})
