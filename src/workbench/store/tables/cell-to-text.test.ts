import { expect, test } from 'vitest'
import { cellToText } from './cell-to-text'

test.each([
  [null, null],
  [false, 'false'],
  [12n, '12'],
  ['{1,NULL}', '{1,NULL}'],
  [{ a: [1] }, '{"a":[1]}'],
  ['"plain"', '"plain"'],
  [[1, null, 'a b'], '[1,null,"a b"]'],
])('%s is the text %s', (value, text) => {
  expect(cellToText(value)).toBe(text)
})
