import { expect, test } from 'vitest'
import { parseJson } from './json-fault'

test.each([
  ['[1,2', 'Unexpected end of JSON (line 1, column 5)'],
  ['[1 2]', "Expected ',' or ']' but found '2' (line 1, column 4)"],
  ['[1,]', "Unexpected token ']' (line 1, column 4)"],
  ['nul', "Unexpected token 'n' (line 1, column 1)"],
  ['01', "Unexpected token '1' after the JSON value (line 1, column 2)"],
  ['[1,2] x', "Unexpected token 'x' after the JSON value (line 1, column 7)"],
  ['{,', "Expected a string key but found ',' (line 1, column 2)"],
  ['{"a":1,}', "Expected a string key but found '}' (line 1, column 8)"],
  ['{"a" 1}', "Expected ':' but found '1' (line 1, column 6)"],
  ['{"a":[{}] 1}', "Expected ',' or '}' but found '1' (line 1, column 11)"],
  ['[\n  1\n  2\n]', "Expected ',' or ']' but found '2' (line 3, column 3)"],
  [String.raw`"a\q"`, 'Bad escaped character (line 1, column 4)'],
  ['"a\nb"', 'Bad control character in string (line 1, column 3)'],
  ['["a', 'Unterminated string (line 1, column 4)'],
  ['['.repeat(200_000), 'Unexpected end of JSON (line 1, column 200001)'],
])('%.20s', (text, error) => {
  expect(parseJson(text)).toEqual({ ok: false, error })
})

test('where no fault is found, the parser has its say', () => {
  expect(parseJson(String.raw`"\u12"`)).toMatchObject({ error: expect.stringMatching(/unicode/i) })
})
