import { expect, test } from 'vitest'
import { commandStart, formatMicroseconds } from './slowlog-texts'

test('short texts of a logged command', () => {
  expect([999, 1_000, 12_345, 2_500_000].map(formatMicroseconds)).toEqual([
    ...['999µs', '1.00ms', '12.35ms', '2.50s'],
  ])
  expect(commandStart([])).toBe('(empty)')
  expect(commandStart([...'12345678'])).toBe('1 2 3 4 5 6 7 8')
  expect(commandStart([...'123456789'])).toBe('1 2 3 4 5 6 7 8 …')
})
