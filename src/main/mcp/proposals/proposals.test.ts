/*
 * Tests how approval, expiry and cancellation of a proposal play together, without a window or a
 * database. The helper stands in for the user: `approved` can be switched at will, and `answer`
 * settles the result that the proposal waits for. Withdrawing answers with `cancelled`, which is
 * what ends a wait early.
 */
import { expect, test, vi } from 'vitest'
import type { AiActionResult } from '../../../shared/ai/agent-actions'
import { createProposals } from './proposals'

/** Makes one proposal that expires quickly, with functions that act as the user. */
function proposeOne() {
  // This empty `answer` is replaced at once, as a promise runs its executor immediately.
  const user = { approved: false, answer: (_: Partial<AiActionResult>) => {} }
  const result = new Promise<AiActionResult>((resolve) => {
    user.answer = (answer) =>
      resolve({ requestId: 'r', callId: 'c', outcome: 'applied', ...answer })
  })
  const withdraw = vi.fn((note: string) => {
    user.answer({ outcome: 'cancelled', note })
    return true
  })
  // `approved` is a function, so a test can change the user's mind after the proposal was made.
  const action = { requestId: 'r', callId: 'c', result, approved: () => user.approved, withdraw }
  const proposals = createProposals({
    start: () => ({ ok: true, action }),
    redact: (_id, text) => text,
    expiryMs: 20,
  })
  const about = { client: 'Editor', connectionId: 'a', connectionName: 'A', args: {} }
  const created = proposals.create({ kind: 'change', ...about })
  const wait = (waitMs: number) =>
    proposals.wait(created.ok ? created.id : '', waitMs, new AbortController().signal)
  return { user, withdraw, wait }
}

test('an approved proposal does not expire, but one whose approval failed does', async () => {
  const { user, withdraw, wait } = proposeOne()
  user.approved = true
  // The wait of 60 ms outlasts the expiry of 20 ms, so the timer has fired at least once and left
  // the approved proposal alone.
  expect(await wait(60)).toMatchObject({ status: 'waiting_for_approval' })
  expect(withdraw).not.toHaveBeenCalled()
  user.approved = false // its note could not be saved
  const message = 'Withdrawn: the request expired. Nothing was changed.'
  // The timer repeats, so its next turn withdraws the proposal and the wait ends long before its
  // 10 seconds.
  expect(await wait(10_000)).toMatchObject({ status: 'expired', message })
})

test('what was stopped after its approval may have run', async () => {
  const { user, wait } = proposeOne()
  user.approved = true
  user.answer({ outcome: 'cancelled' })
  expect(await wait(10_000)).toMatchObject({ status: 'failed', message: /It may have run/ })
})
