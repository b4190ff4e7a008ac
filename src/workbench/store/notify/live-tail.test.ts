/*
 * Tries filters on one message; `!channel:` hides it, because the empty text after the prefix is
 * found in every channel and `!` reverses the match.
 */
import { expect, test } from 'vitest'
import { matchesTailFilter } from './live-tail'

test.each([
  ['', true],
  [' ! ', true],
  ['ERROR', true],
  ['orders', true],
  ['!orders', false],
  ['payload:orders', false],
  ['PAYLOAD: Error', true],
  ['!channel:error', true],
  ['channel:', true],
  ['!channel:', false],
])('the filter "%s" shows an error on the channel of orders: %s', (filter, isShown) => {
  expect(matchesTailFilter('Orders', '{"level":\n"error"}', filter)).toBe(isShown)
})
