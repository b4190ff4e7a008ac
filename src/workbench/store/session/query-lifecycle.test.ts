import { expect, test } from 'vitest'
import {
  classifyFailure,
  formatElapsed,
  IDLE_LIFECYCLE,
  reduceLifecycle,
  type QueryPhase,
} from './query-lifecycle'

test.each<[string, Parameters<typeof classifyFailure>[1], QueryPhase, string]>([
  ['reset', { loss: 'dropped' }, 'disconnected', 'Nothing was changed by a read'],
  ['reset', { loss: 'dropped', isWrite: true }, 'unknown', 'may or may not have been applied'],
  ['reset', { loss: 'dropped', commitLike: true }, 'unknown', 'may or may not have been committed'],
  ['not re-run', { loss: 'maybe-applied' }, 'unknown', 'not re-run'],
  ['rolled back', { loss: 'undone', isWrite: true, commitLike: true }, 'disconnected', 'rolled'],
  // The server has answered, whatever its words.
  ['relation "econnreset" does not exist', { isWrite: true }, 'failed', 'econnreset'],
  ['it may or may not have been applied', { isWrite: true }, 'failed', 'may or may not'],
  ['canceling statement due to user request', { wasCancelling: true }, 'cancelled', 'Cancelled'],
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
