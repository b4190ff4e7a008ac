/*
 * Checks which literals are read and for what reason the others are refused, and that written
 * elements read back unchanged.
 */
import { expect, test } from 'vitest'
import { formatPgArray, parsePgArray } from './array-literal'

// An array in second place holds the expected elements, a string the expected reason for refusal.
test.each<[string, (string | null)[] | string]>([
  ['{}', []],
  [' { } ', []],
  ['{NULL,null,"NULL"}', [null, null, 'NULL']],
  ['{a,,b}', ['a', '', 'b']],
  ['{ a b ,"c" , "d"}', ['a b', 'c', 'd']],
  ['{a\\,b}', ['a,b']],
  ['{a\\}', ['a\\']],
  ['{1,\n"a"}', ['1', '"a"']],
  ['{a,}', 'trailing comma'],
  ['{,}', 'trailing comma'],
  ['{"a"b}', 'unexpected character'],
  ['{{1,2},{3,4}}', 'multi-dimensional arrays'],
  ['[1:2]={1,2}', 'arrays with explicit bounds'],
  ['{a}b', 'not an array literal'],
  ['{1,2', 'not an array literal'],
  ['{a{b}', 'unexpected brace'],
  ['{"a}', 'unterminated quote'],
])('%s', (literal, expected) => {
  const reading = parsePgArray(literal)
  expect(reading.ok ? reading.elements : reading.reason).toEqual(expected)
})

test('a written array reads back the same', () => {
  // Most of these would be lost or misread without quotes: the empty text, the word null, blanks,
  // quotes, backslashes and braces. Only 'plain' is written bare.
  const elements = ['a b', '', 'null', 'x"y', 'c\\d', null, 'plain', 'line\r\nbreak', '{}']
  const literal = formatPgArray(elements)
  expect(literal).toMatch(/^\{"a b","","null","x\\"y","c\\\\d",NULL,plain,/)
  expect(parsePgArray(literal)).toEqual({ ok: true, elements })
})
