/*
 * Pins down which operation elementChange derives from a row and the typed texts, and which inputs
 * elementChange and ttlValue refuse.
 */
import { expect, test } from 'vitest'
import type { RedisValueType } from '../../../../shared/redis/records'
import { elementChange } from './element-change'
import { ttlValue } from './ttl-value'

test.each<[RedisValueType, [string, string], [string, string], string | null]>([
  ['hash', ['f', 'v'], ['f', 'v'], null],
  ['hash', ['f', 'v'], ['f', 'w'], 'hashSet f w v'],
  ['hash', ['f', 'v'], ['g', 'w'], 'hashRename f g w v'],
  ['zset', ['m', '1'], ['m', '2.5'], 'zsetAdd m 2.5 1'],
  ['zset', ['m', '1'], ['n', '1'], 'zsetRename m n 1 1'],
  ['list', ['7', 'v'], ['w', 'v'], 'listSet 7 w v'],
  ['set', ['m', ''], ['m', ''], null],
  ['set', ['m', ''], ['n', ''], 'setRename m n'],
])('%s %j changed to %j', (type, row, typed, expected) => {
  const change = elementChange(type, 'k', row, typed)
  // The key is left out and the rest joined in the order in which elementChange writes its
  // properties, so reordering them there breaks these strings. No change stays null.
  const { key: _, ...rest } = change ?? {}
  expect(change && Object.values(rest).join(' ')).toEqual(expected)
})

test('a score and a time must be numbers that the server can take', () => {
  expect(() => elementChange('zset', 'k', ['m', '1'], ['m', 'much'])).toThrow('must be a number')
  expect(['90', ' ', '0', '1.5', '-3', 'x'].map((typed) => ttlValue('s', typed))).toEqual([
    90,
    ...Array(5).fill(undefined),
  ])
  // Neither time names a zone, so both are read as local time and the difference is 60 seconds
  // anywhere.
  const now = new Date('2026-05-04T10:00').getTime()
  expect(ttlValue('at', '2026-05-04T10:01', now)).toBe(now / 1000 + 60)
  expect(ttlValue('at', '2026-05-04T09:59', now)).toBeUndefined()
})
