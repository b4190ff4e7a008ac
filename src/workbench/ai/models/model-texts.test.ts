/*
 * Pins how model names shorten to a family and how a row describes context size and price.
 */
import { expect, test } from 'vitest'
import { modelFamily } from './model-families'
import { describeModel } from './model-texts'
import { stubModel } from './stub-model'

test.each([
  ['Claude Sonnet 4.5', 'Claude Sonnet'],
  ['Gemini 2.5 Flash Preview 05-20', 'Gemini Flash'],
  ['Llama 3.1 70B Instruct', 'Llama Instruct'],
  ['Qwen3 235B A22B', 'Qwen A22B'],
  ['GPT-4o-mini', 'GPT -mini'],
  ['Sonnet 4 (latest) - beta -', 'Sonnet beta'],
  ['4', '4'],
])('%s is a %s', (name, family) => {
  expect(modelFamily(name)).toBe(family)
})

// 1,048,576 tokens round to 10 tenths of a million, so "1M". Prices below 1 keep three decimals,
// so 0.0754 gives 0.075. Without a completion price the price part drops out.
test.each([
  [{ contextLength: 1_048_576, promptPrice: 0.0754, completionPrice: 2.5 }, '1M · $0.075 / $2.5'],
  [{ contextLength: 131_072, promptPrice: 3, completionPrice: 0 }, '131K · $3 / $0'],
  [{ contextLength: 512, promptPrice: 3 }, '512'],
])('%o reads %s', (facts, text) => {
  const shown = describeModel({ ...stubModel('maker/one'), ...facts })
  expect(shown.replace(' per 1M', '')).toBe(`maker · ${text}`)
})
