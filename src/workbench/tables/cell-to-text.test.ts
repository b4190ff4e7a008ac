/*
 * Checks the text that a cell gives for its value and type name.
 */
import { expect, test } from 'vitest'
import { cellToText } from './cell-to-text'

// `{"a":1}` already parses as a document and stays; `plain` does not parse, so it gains quotes.
test.each([
  [null, 'jsonb', null],
  [false, 'bool', 'false'],
  [12n, 'int8', '12'],
  ['{1,NULL}', '_int4', '{1,NULL}'],
  [{ a: [1] }, 'jsonb', '{"a":[1]}'],
  ['{"a":1}', 'jsonb', '{"a":1}'],
  ['plain', 'json', '"plain"'],
  [[1, null, 'a b'], 'INTEGER[]', '[1,null,"a b"]'],
])('%s of type %s is the text %s', (value, type, text) => {
  expect(cellToText(value, type)).toBe(text)
})
