import { expect, test } from 'vitest'
import { fmtBytes, fmtMs, fmtTtl } from './memory-analyzer-texts'

test('sizes and times are short', () => {
  expect([NaN, 1023, 1024, 1536, 1_048_576, 5_000_000_000].map(fmtBytes)).toEqual([
    '—',
    '1023B',
    '1.0KB',
    '1.5KB',
    '1.0MB',
    '4.66GB',
  ])
  expect([1_500, 59_999, 60_000, 125_000, 12_000_000, 187_200_000].map(fmtTtl)).toEqual([
    '1.5s',
    '60.0s',
    '1m 0s',
    '2m 5s',
    '3h 20m',
    '2d 4h',
  ])
  expect([999, 1_000, 1_500].map(fmtMs)).toEqual(['999ms', '1.00s', '1.50s'])
})
