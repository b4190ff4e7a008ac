/*
 * Gives keptSource the mapping of one index in several forms.
 */
import { expect, test } from 'vitest'
import { keptSource } from './kept-source'

test.each([
  [{}, 'whole'],
  [{ _source: { excludes: [], includes: [] } }, 'whole'],
  [{ _source: { excludes: ['secret', 'user.*'] } }, 'secret, user.*'],
  [{ _source: { includes: 'msg' } }, 'all but msg'],
  [{ _source: { enabled: false } }, 'all fields'],
])('an index with %j keeps its documents', (mappings, expected) => {
  const kept = keptSource({ logs: { mappings } })
  // A partial source is compared by its words for what is lost, the others by their state.
  expect(kept.state === 'partial' ? kept.lost : kept.state).toBe(expected)
})
