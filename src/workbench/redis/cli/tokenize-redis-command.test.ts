import { expect, test } from 'vitest'
import { tokenizeRedisCommand } from './tokenize-redis-command'

test.each([
  [`SET "a b" 'c d'`, ['SET', 'a b', 'c d']],
  [String.raw`"\x41\xZZ\n\"\\" \n`, ['AxZZ\n"\\', String.raw`\n`]],
  [String.raw`'\n\'' x`, [String.raw`\n'`, 'x']],
  [`key"a b"'c'd  ""`, ['keya bcd', '']],
  [' \t\n ', []],
  [`GET "a`, null],
  [String.raw`GET "a\"`, null],
  [String.raw`GET 'a\'`, null],
  [`SET note it's ${'long '.repeat(20)}`, null],
  [`SET note "${'long '.repeat(20)}`, null],
])('%s', (line, words) => {
  expect(tokenizeRedisCommand(line)).toEqual(words)
})
