import { expect, test } from 'vitest'
import { assertAllowedOnReadOnly, ReadOnlyViolationError } from './assert-allowed-on-read-only'

type Request = Parameters<typeof assertAllowedOnReadOnly>[0]
const request = (kind: string, fields: object = {}) => ({ kind, ...fields }) as Request

test.each([
  [request('query', { sql: 'RESET ALL' }), 'RESET ALL'],
  [request('query', { sql: 'SELECT 1; RESET ALL' }), 'RESET ALL'],
  [request('redisCommand', { parts: ['SET', 'k', 'v'] }), 'SET'],
  [request('redisCommand'), 'COMMAND'],
  [request('redisDeleteByPattern', { dryRun: false }), 'deleting keys'],
  [request('osSql', { query: 'DELETE FROM logs' }), 'this SQL statement'],
  [request('osRequest', { method: 'put', path: '/logs' }), 'PUT request'],
  [request('osRequest'), 'this request'],
  [request('pgNotify'), 'pgNotify'],
  [request('adminRestore'), 'restoring a backup'],
  [request('redisFlushSomeday'), 'redisFlushSomeday'],
])('%o is refused as %s', (refused, what) => {
  expect(() => assertAllowedOnReadOnly(refused, 'postgres')).toThrow(
    new ReadOnlyViolationError(what),
  )
})

test.each([
  request('query', { sql: 'DELETE FROM t' }), // the server refuses it
  request('redisCommand', { parts: ['GET', 'k'] }),
  request('redisDeleteByPattern'),
  request('osSql', { query: '' }),
  request('osRequest', { method: 'GET', path: '/logs/_search' }),
  request('setStatementTimeout'),
  request('commitTxn'),
  request('explain'),
])('%o is allowed', (allowed) => {
  expect(() => assertAllowedOnReadOnly(allowed, 'postgres')).not.toThrow()
})
