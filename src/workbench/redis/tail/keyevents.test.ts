/*
 * Pins down how notification flags are judged and completed, and how replies and channel names are
 * read.
 */
import { expect, test } from 'vitest'
import {
  eventOfChannel,
  flagsWithKeyevents,
  isKeyeventPattern,
  notifyFlags,
  sendsKeyevents,
} from './keyevents'

// Each row holds the flags, whether they suffice, and the completed flags. "Kx" names a class but
// lacks E, so only E is appended.
test.each([
  ['KEA', true, 'KEA'],
  ['Ex', true, 'Ex'],
  ['E', false, 'EA'],
  ['', false, 'EA'],
  ['K', false, 'KEA'],
  ['Kx', false, 'KxE'],
])('flags "%s"', (flags, sends, mended) => {
  expect(sendsKeyevents(flags)).toBe(sends)
  expect(flagsWithKeyevents(flags)).toBe(mended)
})

test('what a server answers and how it names its channels', () => {
  // An empty value is an answer; only a missing name gives null.
  expect(notifyFlags(['notify-keyspace-events', ''])).toBe('')
  expect(notifyFlags([])).toBeNull()
  expect(eventOfChannel('__keyevent@3__:expired')).toBe('expired')
  expect(eventOfChannel('orders')).toBeNull()
  const channels = ['__keyevent@0__:*', '__keyevent@0__:set', '__keyspace@0__:*']
  expect(channels.filter(isKeyeventPattern)).toEqual(['__keyevent@0__:*'])
})
