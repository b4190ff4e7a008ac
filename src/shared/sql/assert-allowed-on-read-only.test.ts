/*
 * Passes request objects straight to `assertAllowedOnReadOnly`, with no worker or server behind
 * it. The first table pairs a refused request with the words that name it in the error. The second
 * lists requests that must pass without an error.
 */
import { expect, test } from 'vitest'
import type { SentRequest } from '../protocol/worker-request'
import { assertAllowedOnReadOnly, ReadOnlyViolationError } from './assert-allowed-on-read-only'

test.each<[SentRequest, string]>([
  [{ kind: 'query', sql: 'RESET ALL' }, 'RESET ALL'],
  [{ kind: 'query', sql: 'SELECT 1; RESET ALL' }, 'RESET ALL'],
  [{ kind: 'redisCommand', parts: ['set', 'k', 'v'] }, 'SET'],
  [{ kind: 'redisDeleteByPattern', match: '*', dryRun: false }, 'deleting keys'],
  [{ kind: 'osSql', query: 'DELETE FROM logs' }, 'this SQL statement'],
  [{ kind: 'osRequest', method: 'PUT', path: '/logs' }, 'PUT request'],
  [{ kind: 'pgNotify', channel: 'jobs' }, 'sending a notification'],
  [{ kind: 'osDeleteIndex', name: 'logs' }, 'deleting an index'],
])('%o is refused as %s', (refused, what) => {
  // The message is compared too, so `what` must match exactly: the command `set` is reported as
  // `SET`.
  expect(() => assertAllowedOnReadOnly(refused, 'postgres')).toThrow(
    new ReadOnlyViolationError(what),
  )
})

// A deletion by pattern is refused only when `dryRun` is explicitly false, so leaving it out
// passes.
test.each<SentRequest>([
  { kind: 'query', sql: 'DELETE FROM t' }, // the server refuses it
  { kind: 'redisCommand', parts: ['GET', 'k'] },
  { kind: 'redisDeleteByPattern', match: '*' },
  { kind: 'osSql', query: '', cursor: 'next' },
  { kind: 'osRequest', method: 'GET', path: '/logs/_search' },
  { kind: 'setStatementTimeout', timeoutMs: 0 },
  { kind: 'commitTxn' },
  { kind: 'explain', sql: 'SELECT 1', analyze: false },
])('%o is allowed', (allowed) => {
  expect(() => assertAllowedOnReadOnly(allowed, 'postgres')).not.toThrow()
})
