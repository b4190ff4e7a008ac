/*
 * Checks the temporal texts from validation through splitting and joining to the choice of an
 * offset after a pick. The functions work on plain strings, so most cases compare literal texts;
 * those about local offsets fix the time zone first.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import {
  checkTemporal,
  formatOffset,
  fromDatetimeLocal,
  joinTemporal,
  nowText,
  pickedOffset,
  splitTemporal,
  toDatetimeLocal,
  withOwnFraction,
} from './temporal-text'

// 1900 is divisible by 100 but not by 400, so it has no 29 February. For `timestamp(3)` the "+05"
// is not split off and spoils the time. "Today " passes because words are trimmed and lowercased.
test.each([
  ['date', '2024-02-29', undefined],
  ['date', '2000-02-29', undefined],
  ['date', '1900-02-29', '1900-02-29 is not a real calendar date'],
  ['date', '2024-13-01', '2024-13-01 is not a real calendar date'],
  ['time', '24:00', undefined],
  ['time', '24:00:01', '24:00:01 is not a valid time'],
  ['time', '23:59:60', '23:59:60 is not a valid time'],
  ['time', 'Today ', undefined],
  ['time', '7:00', 'Not a recognised time — the server will try to parse it'],
  ['timestamp(3)', '2024-01-01 10:00:00+05', 'Not a recognised timestamp — the server will try'],
  ['timestamptz', '2024-01-01 10:00:00+05', undefined],
  ['timestamptz', '2024-01-01', 'Not a recognised timestamptz'],
])('%s %s', (type, text, message) => {
  const found = checkTemporal(type, text)
  if (message === undefined) expect(found).toBeUndefined()
  else expect(found).toContain(message)
})

test('a moment is taken apart and put together again', () => {
  const parts = splitTemporal('2024-01-01T10:00Z', 'timestamptz')!
  expect(parts).toEqual({ date: '2024-01-01', time: '10:00', tz: 'Z' })
  expect(joinTemporal(parts, 'timestamptz')).toBe('2024-01-01 10:00:00Z')
  expect(joinTemporal(parts, 'timetz')).toBe('10:00:00Z')
  expect(toDatetimeLocal('2024-01-01 10:00:07.123456-03:30', 'timestamptz')).toBe(
    '2024-01-01T10:00:07.123',
  )
  expect([0, 330, 345, -300, -210].map(formatOffset)).toEqual([
    ...['+00', '+05:30', '+05:45', '-05', '-03:30'],
  ])
  // Months count from 0, so this is 2 January; a `timestamp` drops the offset, which makes the
  // result the same in every zone.
  expect(nowText('timestamp', new Date(2024, 0, 2, 3, 4, 5))).toBe('2024-01-02 03:04:05')
})

test('a picker that changes the date leaves the microseconds', () => {
  const time = withOwnFraction('10:00:07.123', '10:00:07.123456')
  expect(fromDatetimeLocal(`2025-01-01T${time}`, '+00', 'timestamptz')).toBe(
    '2025-01-01 10:00:07.123456+00',
  )
  // .5 differs from the visible .123, so the picked fraction wins.
  expect(withOwnFraction('10:00:07.5', '10:00:07.123456')).toBe('10:00:07.5')
  expect(withOwnFraction('10:00', '10:00:00')).toBe('10:00:00')
})

test('a moment that moves over the change of the clocks gets the offset of its new day', () => {
  // Offsets come from the local zone of `Date`, here +01 in winter and +02 in summer.
  vi.stubEnv('TZ', 'Europe/Berlin')
  onTestFinished(() => void vi.unstubAllEnvs())
  const winter = '2026-01-15T12:00:00'
  const summer = '2026-07-01 12:00:00+02'
  expect(pickedOffset(winter, summer, summer)).toBe('') // left to the zone of the session
  expect(pickedOffset(winter, '2026-07-01 12:00:00', summer)).toBe('')
  expect(pickedOffset(winter, '2026-07-01 12:00:00+05:30', summer)).toBe('+05:30') // typed
  expect(pickedOffset(winter, '', '')).toBe('+01')
  // +01 is the local offset on the old day and not that of the shown value, so it is worked out
  // anew for July.
  expect(pickedOffset('2026-07-01T12:00:00', '2026-01-15 12:00:00+01', '')).toBe('+02')
})
