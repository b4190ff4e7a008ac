/*
 * Checks that withFixedTimes puts a given moment in place of "now" in range bounds and
 * query_string texts, and that it hands back other queries untouched.
 */
import { expect, test } from 'vitest'
import { withFixedTimes } from './fixed-times'

/**
 * Months count from 0 in Date.UTC, so this is the same moment as T.
 */
const at = Date.UTC(2026, 0, 2, 3, 4, 5)
const T = '2026-01-02T03:04:05.000Z'
const iso = 'strict_date_optional_time'
const query = (text: string) => ({ query_string: { query: text } })

test.each([
  [{ at: { gte: 'now-15m', lte: 'now' } }, { at: { gte: `${T}||-15m`, lte: T, format: iso } }],
  [
    { at: { gte: '01/2026', lt: 'now/d', format: 'MM/yyyy' } },
    { at: { gte: '01/2026', lt: `${T}||/d`, format: `${iso}||MM/yyyy` } },
  ],
  [{ at: { gte: '2026', lt: 'now' } }, { at: { gte: '2026', lt: T } }],
  [
    query('at:[now-1d/d TO now] OR at:>=now-1h'),
    query(`at:["${T}||-1d/d" TO "${T}"] OR at:>="${T}||-1h"`),
  ],
  [query('{"now-1d" TO *}'), query(`{"${T}||-1d" TO *}`)],
])('%j stands still', (moving, fixed) => {
  expect(JSON.parse(withFixedTimes(JSON.stringify(moving), at))).toEqual(fixed)
})

test.each([
  '{"match": {"msg": {"query": "[now TO never]"}}}',
  '{"query_string": {"query": "now \\"until [now\\" msg:now"}}',
  '{"range": {"word": {"gte": "nowhere"}}, "n": 12345678901234567890}',
])('leaves %s alone', (query) => {
  // Compared as text: parsing and writing 12345678901234567890 again would round its last digits.
  expect(withFixedTimes(query, at)).toBe(query)
})
