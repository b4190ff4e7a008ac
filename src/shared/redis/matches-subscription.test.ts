import { expect, test } from 'vitest'
import { processorTime } from '../../../tests/support/processor-time'
import { matchesSubscription } from './matches-subscription'

test.each([
  ['user:*', ['user:', 'user:a:b', 'user:1\n2'], ['users', 'my user:1']],
  ['h?llo', ['hello', 'h😀llo', 'h\nllo'], ['hllo', 'heello']],
  ['h[^a-c.]llo', ['hello'], ['hallo', 'h.llo']],
  ['h[c-a]llo', ['hbllo'], ['hdllo']],
  ['a\\*b\\', ['a*b\\'], ['axb\\']],
  ['[abc', ['[abc'], ['a']],
  ['*a*b', ['ab', 'xaxbxb'], ['ba', 'abx']],
])('the pattern %j', (pattern, matching, others) => {
  const matched = [...matching, ...others].filter((name) =>
    matchesSubscription(pattern, true, name),
  )
  expect(matched).toEqual(matching)
})

test('without a pattern, only the very name matches', () => {
  expect(matchesSubscription('user:*', false, 'user:1')).toBe(false)
  expect(matchesSubscription('user:*', false, 'user:*')).toBe(true)
})

test('many stars do not take for ever', () => {
  const spent = processorTime()
  expect(matchesSubscription(`${'*a'.repeat(30)}b`, true, 'a'.repeat(5_000))).toBe(false)
  expect(spent()).toBeLessThan(1_000)
})
