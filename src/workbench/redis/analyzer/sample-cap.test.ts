/*
 * Checks the bounds of the sample size, and that parseInt accepts text after the digits.
 */
import { expect, test } from 'vitest'
import { parseSampleCap } from './sample-cap'

test('a sample has between one and fifty thousand keys', () => {
  const texts = ['0', '-5', 'abc', '', '50001', '50000', ' 5000abc', '12.7']
  expect(texts.map(parseSampleCap)).toEqual([null, null, null, null, null, 50_000, 5_000, 12])
})
