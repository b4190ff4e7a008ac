/*
 * Pins the edges at which size and time texts change their unit, and the badge that a server's
 * message leads to. The inputs run through the real functions, so a moved limit or a reordered
 * rule can fail here.
 */
import { expect, test } from 'vitest'
import { classifyHealthError } from './classify-health-error'
import { sizeText, timeText } from './figures'

test('sizes and times change their unit at its edge', () => {
  // 102,359 bytes are 99.96 KiB: below 100, hence one decimal, which then rounds up to 100.0.
  expect(
    [0, 1023, 1024, 102_359, 102_400, 1_048_575, 1_048_576, 2048 * 1024 ** 5].map(sizeText),
  ).toEqual(['0 B', '1023 B', '1.0 KiB', '100.0 KiB', '100 KiB', '1024 KiB', '1.0 MiB', '2048 PiB'])
  expect([999, 1_000, 59_999, 60_000, 172_800_000].map(timeText)).toEqual([
    '999 ms',
    '1.0 s',
    '60.0 s',
    '1.0 min',
    '2.0 d',
  ])
})

test.each([
  ['permission denied for view pg_stat_statements', 'needs pg_monitor'],
  ['User has no permissions to run CLIENT', 'needs permission'],
  [
    'pg_stat_statements must be loaded via "shared_preload_libraries"',
    'pg_stat_statements not loaded',
  ],
  ['relation "pg_stat_io" does not exist', 'unavailable'],
  ['canceling statement due to statement timeout', 'timed out'],
  ['canceling statement due to lock timeout', 'a table is locked'],
  ['port 14030 is closed', 'failed'],
])('%s: %s', (message, badge) => {
  expect(classifyHealthError(new Error(message)).badge).toBe(badge)
})
