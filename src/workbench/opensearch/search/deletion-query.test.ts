import { expect, test } from 'vitest'
import { deletionQuery } from './deletion-query'

test('what a search found is deleted by its query, digit for digit', () => {
  const query = '{"term":{"id":12345678901234567890}}'
  const harmless = '"size":5,"from":10,"sort":["at"],"aggs":{"post_filter":{"max":{"field":"at"}}}'
  expect(deletionQuery(`{${harmless},"query":${query}}`)).toBe(query)
  expect(['', ' {} '].map(deletionQuery)).toEqual(Array(2).fill('{"match_all":{}}'))
})

test.each([
  ...['post_filter', 'min_score', 'collapse', 'terminate_after', 'search_after', 'slice'],
  ...['search_pipeline', 'derived', 'unheard_of'],
])('a search with %s may leave hits out', (name) => {
  const body = `{"query":{"match_all":{}},"${name.replace('_', '\\u005f')}":1}`
  expect(() => deletionQuery(body)).toThrow(`"${name}" may hide documents`)
})
