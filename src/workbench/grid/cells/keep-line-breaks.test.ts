import { expect, test } from 'vitest'
import { keepLineBreaks } from './keep-line-breaks'

test.each([
  ['one\r\ntwo', 'one!\ntwo', 'one!\r\ntwo'],
  ['a\r\nb\nc\rd', 'a\nb\nc\nd!', 'a\r\nb\nc\rd!'],
  ['a\r\nb', 'a\nnew\nb', 'a\r\nnew\r\nb'],
  ['\r\n\r\n', '\n', '\r\n'],
  ['a\rb', 'b', 'b'],
  ['a\nb', 'a\n\nb', 'a\n\nb'],
  ['a\r\nb', '', ''],
])('%j, shown and changed to %j, is %j', (before, typed, after) => {
  expect(keepLineBreaks(before, typed)).toBe(after)
})
