/*
 * Sends raw messages through the schema and through the function around it: a good one comes out
 * completed, a bad one becomes an error under the sender's id, or 'unknown' when that id is not a
 * string.
 */
import { expect, test } from 'vitest'
import { readWorkerRequest } from './read-worker-request'
import { WorkerRequest } from './worker-request'

test('defaults are filled in and unknown fields dropped', () => {
  const read = (fields: object) => WorkerRequest.parse({ id: '1', ...fields })
  expect(read({ kind: 'redisScan' })).toEqual({
    kind: 'redisScan',
    id: '1',
    cursor: '0',
    count: 500,
  })
  expect(read({ kind: 'redisDeleteByPattern', match: 'a*' })).toMatchObject({ dryRun: true })
  // `sidebandQuery` declares no `maxRows`, and a zod object strips such a key instead of failing.
  expect(read({ kind: 'sidebandQuery', sql: 'SELECT 1', maxRows: 5 })).not.toHaveProperty('maxRows')
})

test.each<[unknown, string, string]>([
  [{ kind: 'queryResult', id: '1' }, '1', 'kind'],
  [{ kind: 'query', id: '1', sql: 'SELECT 1', params: null }, '1', 'params'],
  [{ kind: 'query', id: '1', sql: 'SELECT 1', maxRows: 0 }, '1', 'maxRows'],
  [{ kind: 'commitEditBatch', id: '1', connectionGen: 0, updates: [{}] }, '1', 'updates.0.sql'],
  [{ kind: 'safeRunStart', id: '1', sql: 'x', connectionGen: 0, timeoutSec: 4 }, '1', 'timeoutSec'],
  [{ kind: 'ping', id: 7, message: 'hi' }, 'unknown', 'id'],
  [undefined, 'unknown', 'expected object'],
])('%o is answered under %s with a word about %s', (message, id, words) => {
  // Were a bad message accepted, this would be `true` and match no error; otherwise it is the
  // answer itself.
  const received = readWorkerRequest(message)
  expect(received.valid || received.answer).toEqual({
    kind: 'error',
    id,
    message: expect.stringMatching(`^invalid request: .*${words}`),
  })
})
