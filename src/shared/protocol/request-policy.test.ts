/*
 * Pins the rules for a request that gets no answer: how long to wait for it, which request stops
 * it, whether its kind costs the worker, and how long the restart is put off.
 */
import { expect, test } from 'vitest'
import {
  cancelRequestFor,
  holdsExclusiveLane,
  ipcDeadlineMs,
  nextBackoffMs,
} from './request-policy'
import type { WorkerRequestInput, WorkerRequestKind } from './worker-request'

// An OpenSearch request gets its own timeout plus 10,000 ms, so 5,000 gives 15,000, while 0 counts
// as no timeout. `compareQuery` and `osFieldStats` keep their fixed deadlines whatever `timeoutMs`
// says.
test.each<[WorkerRequestKind, { timeoutMs?: number } | undefined, number | null]>([
  ['query', undefined, null],
  ['connect', undefined, 60_000],
  ['osSearch', { timeoutMs: 5_000 }, 15_000],
  ['osSearch', { timeoutMs: 0 }, 120_000],
  ['osSql', undefined, 120_000],
  ['osRequest', { timeoutMs: 9_000_000_000 }, 2_147_483_647], // the longest timer of Node
  ['compareQuery', { timeoutMs: 300_000 }, 90_000],
  ['osFieldStats', { timeoutMs: 5_000 }, 120_000],
])('%s with %o is given up after %s ms', (kind, request, deadline) => {
  expect(ipcDeadlineMs(kind, request)).toBe(deadline)
})

const osSql = { kind: 'osSql', id: 'a', query: 'SELECT 1' } as const

test.each<[WorkerRequestInput, WorkerRequestInput | null]>([
  [
    { kind: 'aiQuery', id: 'a', sql: 'SELECT 1' },
    { kind: 'cancelAux', id: 'stop' },
  ],
  [
    { ...osSql, requestId: 'r1' },
    { kind: 'osCancel', id: 'stop', requestId: 'r1' },
  ],
  [{ ...osSql, requestId: '' }, null],
  [osSql, null],
  [{ kind: 'redisScan', id: 'a' }, null], // a pattern delete may be running
  [{ kind: 'exportQuery', id: 'a', sql: 'SELECT 1', format: 'csv', filePath: '/tmp/a.csv' }, null],
])('what stops %o', (request, cancel) => {
  expect(cancelRequestFor(request, 'stop')).toEqual(cancel)
})

test('a hung Safe Run never costs the worker', () => {
  // `safeRunStart` runs in the primary lane but is marked `sparesWorker`; `exportRows` holds no
  // lane at all.
  const kinds = ['aiQuery', 'connect', 'safeRunStart', 'exportRows'] as const
  expect(kinds.map(holdsExclusiveLane)).toEqual([true, true, false, false])
})

test('the wait before a restart doubles up to ten seconds', () => {
  // Passing `nextBackoffMs` straight to `map` would hand it the index as `baseMs`.
  const waits = [0, 250, 8_000, 10_000, 100].map((current) => nextBackoffMs(current))
  expect(waits).toEqual([250, 500, 10_000, 10_000, 200])
})
