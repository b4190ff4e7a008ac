/*
 * Pins down how new SQL tabs and copies are numbered, with bare pairs of kind and title standing
 * in for whole tabs.
 */
import { expect, test } from 'vitest'
import { duplicateTitle, nextSqlTabTitle } from './tab-titles'

const sql = (title: string) => ({ kind: 'sql', title }) as const

test('a new tab counts on from the highest number, whatever else is open', () => {
  // Only 1 and 7 count: the capital Q, the (2) and the table kind rule out the higher numbers.
  const tabs = ['query-1.sql', 'query-7.sql', 'Query-9.sql', 'query-12 (2).sql'].map(sql)
  expect(nextSqlTabTitle([...tabs, { kind: 'table', title: 'query-30.sql' }])).toBe('query-8.sql')
  expect(nextSqlTabTitle([])).toBe('query-1.sql')
})

test.each([
  ['query-3.sql', ['query-3.sql', 'query-3 (2).sql'], 'query-3 (3).sql'],
  ['orders', ['orders'], 'orders (2)'],
  ['orders (2)', ['orders (2)'], 'orders (2) (2)'],
])('a copy of %s beside %o is called %s', (title, open, copy) => {
  expect(duplicateTitle(title, open.map(sql))).toBe(copy)
})
