import { expect, test } from 'vitest'
import { relativeTime } from './relative-time'

const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

test.each([
  [-5 * MINUTE, 'just now'], // another machine's clock
  [44 * SECOND, 'just now'],
  [45 * SECOND, '1 min ago'],
  [59 * MINUTE, '59 min ago'],
  [59.5 * MINUTE, '1 h ago'],
  [89.5 * MINUTE, '2 h ago'],
  [23 * HOUR, '23 h ago'],
  [36 * HOUR, '2 d ago'],
  [29 * DAY, '29 d ago'],
])('%i ms ago', (age, text) => {
  const now = Date.UTC(2026, 4, 20)
  expect(relativeTime(now - age, now)).toBe(text)
})

test('a date from a month on', () => {
  expect(relativeTime(Date.UTC(2026, 3, 1, 12), Date.UTC(2026, 4, 20))).toContain('2026')
})
