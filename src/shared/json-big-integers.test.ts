/*
 * Checks that integers outside JavaScript's safe range come back as strings with all their digits,
 * while other numbers are parsed as usual.
 */
import { expect, test } from 'vitest'
import { parseJsonReportingBigInts } from './json-big-integers'

// -9007199254740992 is one beyond the safe range and becomes a string. Decimals and numbers with
// an exponent stay numbers, even when rounded.
test.each([
  [
    '{"id": 9007199254740991, "next": -9007199254740992}',
    { id: 9007199254740991, next: '-9007199254740992' },
  ],
  [
    '["a \\" 12345678901234567890", 12345678901234567890]',
    ['a " 12345678901234567890', '12345678901234567890'],
  ],
  ['[1.2345678901234567890, 12345678901234567890e1]', [1.2345678901234567, 1.2345678901234568e20]],
  ['12345678901234567890', '12345678901234567890'],
])('%s', (json, value) => {
  expect(parseJsonReportingBigInts(json).value).toEqual(value)
})

test('tells whether there were any, and reports errors as the parser does', () => {
  expect(parseJsonReportingBigInts('["12345678901234567890"]').hadBigInts).toBe(false)
  expect(parseJsonReportingBigInts('[12345678901234567890]').hadBigInts).toBe(true)
  expect(() => parseJsonReportingBigInts('[12345678901234567890')).toThrow(SyntaxError)
})
