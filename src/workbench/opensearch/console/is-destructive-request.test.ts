/*
 * Pairs requests with their verdict: lower case and a missing leading slash still match, while a
 * longer word or the query string does not.
 */
import { expect, test } from 'vitest'
import { isDestructiveRequest } from './is-destructive-request'

test.each([
  ['delete', '/logs', true],
  ['post', 'logs/_close?wait_for_active_shards=0', true],
  ['POST', '_reindex', true],
  ['POST', '/logs/_delete_by_query', true],
  ['GET', '/logs/_closed', false],
  ['POST', '/logs/_doc?next=/_close', false],
])('%s %s: %s', (method, path, isDestructive) => {
  expect(isDestructiveRequest(method, path)).toBe(isDestructive)
})
