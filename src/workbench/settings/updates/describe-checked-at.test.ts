/*
 * Pins the wording at its limits: 23 hours 30 minutes rounds to 24 hours and so already gives the
 * date.
 */
import { expect, test } from 'vitest'
import { describeCheckedAt } from './describe-checked-at'

const now = new Date(2026, 4, 6, 12).getTime()

test.each([
  [44, 'just now'],
  [45, '1 minute ago'],
  [89 * 60, '1 hour ago'],
  [(23 * 60 + 29) * 60, '23 hours ago'],
  [(23 * 60 + 30) * 60, new Date(2026, 4, 5).toLocaleDateString()],
])('a check %i seconds ago was %s', (seconds, words) => {
  expect(describeCheckedAt(now - seconds * 1000, now)).toBe(words)
})
