/*
 * Checks which failed requests carry the warning that the cluster may still go on. The bridge
 * holds each request until the test fails or answers it, and the resulting error message is
 * compared.
 */
import { expect, test } from 'vitest'
import { openSessionStore } from '../../../tests/support/session-store'

test('a change without an answer may still be carried out, a search is just over', async () => {
  const { bridge } = await openSessionStore()
  const { askCluster } = await import('./ask-cluster')
  const failureOf = async (path: string, answer: string | object) => {
    // Not awaited yet: it settles only after the held request gets its outcome below.
    const failure = askCluster({ method: 'POST', path }).catch((error: Error) => error.message)
    const held = await bridge.held('os.request')
    if (typeof answer === 'string') held.fail(answer)
    else held.answer(answer)
    return failure
  }
  const goesOn = /\. The cluster may still carry it out\.$/
  const proxy = { status: 504, body: '<h1>Gateway Time-out</h1>', durationMs: 1 }
  for (const answer of ['request timed out after 600 s', 'socket hang up', proxy]) {
    expect(await failureOf('/logs/_delete_by_query', answer)).toMatch(goesOn)
    expect(await failureOf('/logs/_search', answer)).not.toMatch(goesOn)
  }
  // A refusal is an answer, so the cluster's reason stands alone.
  const refusal = { status: 403, body: { error: { reason: 'no permissions' } }, durationMs: 1 }
  expect(await failureOf('/logs/_delete_by_query', refusal)).toBe('no permissions')
  // A refused connection means that nothing was sent, so no warning is added even to a change.
  const unsent = 'connect ECONNREFUSED 127.0.0.1:9200'
  expect(await failureOf('/logs/_delete_by_query', unsent)).toBe(unsent)
})
