import { expect, test } from 'vitest'
import { tokenizeRedisCommands } from './tokenize-redis-commands'

test.each([
  [`SET "a b" 'c d'`, ['SET', 'a b', 'c d']],
  [String.raw`"\x41\xZZ\n\"\\" \n`, ['AxZZ\n"\\', String.raw`\n`]],
  [String.raw`'\n\'' x`, [String.raw`\n'`, 'x']],
  [`key"a b"'c'd  ""`, ['keya bcd', '']],
  [
    String.raw`💀"\xc3"é"\x80"  "\xc3"'' "\xc3""\xa9" "\x00a"`,
    ['\0\\xf0\\x9f\\x92\\x80\\xc3\\xc3\\xa9\\x80', '\0\\xc3', 'é', '\0\\x00a'],
  ],
  [' \t\n ', undefined],
  [`GET "a`, null],
  [String.raw`GET "a\"`, null],
  [String.raw`GET 'a\'`, null],
  [`SET note it's ${'long '.repeat(20)}`, null],
  [`SET note "${'long '.repeat(20)}`, null],
])('%s', (line, words) => {
  const commands = tokenizeRedisCommands(line)
  expect(commands && commands[0]?.words).toEqual(words)
})

test('each line is a command of its own, unless the line break stands in quotes', () => {
  const text = 'RPUSH q first\r\n\n  RPUSH q "second\nhalf"\nGET a'
  expect(tokenizeRedisCommands(text)).toEqual([
    { line: 'RPUSH q first', words: ['RPUSH', 'q', 'first'] },
    { line: 'RPUSH q "second\nhalf"', words: ['RPUSH', 'q', 'second\nhalf'] },
    { line: 'GET a', words: ['GET', 'a'] },
  ])
})
