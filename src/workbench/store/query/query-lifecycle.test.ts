import { expect, test } from 'vitest'
import {
  classifyFailure,
  formatElapsed,
  IDLE_LIFECYCLE,
  reduceLifecycle,
  type QueryPhase,
} from './query-lifecycle'

const LOST = 'Connection terminated unexpectedly'

test.each<[string, Parameters<typeof classifyFailure>[1], QueryPhase, string]>([
  [LOST, { isWrite: false }, 'disconnected', 'Nothing was changed by a read'],
  [LOST, { isWrite: true }, 'unknown', 'may or may not have been applied'],
  [LOST, { isWrite: true, commitLike: true }, 'unknown', 'may or may not have been committed'],
  [
    'Connection lost — the statement was not re-run; it may or may not have been applied.',
    {},
    'unknown',
    'it may or may not have been applied',
  ],
  [
    'Connection lost during an open transaction — the transaction was rolled back by the server and nothing was re-run.',
    { isWrite: true },
    'disconnected',
    'rolled back by the server',
  ],
  ['canceling statement due to user request', { wasCancelling: true }, 'cancelled', 'Cancelled'],
  ['relation "salepipeline" does not exist', { isWrite: true }, 'failed', 'salepipeline'],
])('%s (%o) ends as %s', (message, options, phase, words) => {
  const outcome = classifyFailure(message, options)
  expect(outcome.phase).toBe(phase)
  expect(outcome.message).toContain(words)
})

test('a run ends once, whatever arrives later', () => {
  const running = reduceLifecycle(IDLE_LIFECYCLE, { type: 'begin', now: 1_000 })
  const cancelling = reduceLifecycle(running, { type: 'cancel', now: 3_000 })
  const cancelled = reduceLifecycle(cancelling, { type: 'fail', message: 'stopped', now: 4_000 })
  expect(cancelled).toMatchObject({ phase: 'cancelled', startedAt: 1_000, elapsedMs: 3_000 })
  expect(reduceLifecycle(cancelled, { type: 'succeed', now: 5_000 })).toBe(cancelled)
})

test('times are short and readable', () => {
  expect([12_345, 65_000, 3_660_000, -5].map(formatElapsed)).toEqual([
    '12.3s',
    '1m 05s',
    '61m 00s',
    '0.0s',
  ])
})
