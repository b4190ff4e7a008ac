/*
 * Plays both sides of a single question to the assistant: the reply to the ai.chat call and the
 * events that follow under its request id. The two are separate channels and may come in either
 * order, so the tests hold the reply back and choose when to give it. They also count the
 * ai.cancel calls, which should happen just for a question that was left.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'
import type { AiChatRequest } from '../../../shared/ai/chat'

afterEach(() => vi.unstubAllGlobals())

async function ask() {
  const { bridge } = await openSessionStore({ 'ai.cancel': () => undefined })
  // Imported after the session store has been opened, not at the top of the file.
  const { runAiTask } = await import('./run-ai-task')
  const { routeAiTaskEvent } = await import('./pending-tasks')
  const leaving = new AbortController()
  const answer = runAiTask({ task: 'fix-sql', prompt: 'Help', signal: leaving.signal })
  // Keeps an early rejection from being reported as unhandled before a test looks at it. The tests
  // still see it, since they await `answer` itself.
  answer.catch(() => {})
  const started = await bridge.held('ai.chat')
  const { requestId } = started.args[0] as AiChatRequest
  const cancels = () => bridge.calls.filter(({ name }) => name === 'ai.cancel').length
  return { answer, started, requestId, hear: routeAiTaskEvent, leaving, cancels }
}

test('the pieces of an answer are joined, and those of the chat left to it', async () => {
  const { answer, started, requestId, hear, cancels } = await ask()
  started.answer({ accepted: true })
  expect(hear({ requestId: 'chat', kind: 'delta', text: 'no' })).toBe(false)
  for (const text of ['SELECT', ' 1']) expect(hear({ requestId, kind: 'delta', text })).toBe(true)
  hear({ requestId, kind: 'done' })
  await expect(answer).resolves.toBe('SELECT 1')
  // The task was removed when its promise settled, so a second end finds nobody to take it.
  expect(hear({ requestId, kind: 'done' })).toBe(false)
  expect(cancels()).toBe(0)
})

test('a refusal has its own reason, if there is one', async () => {
  const told = await ask()
  // The error event comes before the refusal and settles the promise, so the general reason that
  // the refusal brings has no effect.
  told.hear({ requestId: told.requestId, kind: 'error', message: 'No local model set.' })
  told.started.answer({ accepted: false })
  await expect(told.answer).rejects.toThrow('No local model set.')

  const silent = await ask()
  silent.started.answer({ accepted: false })
  await expect(silent.answer).rejects.toThrow('Check Settings, AI')
})

test('who leaves while the question is on its way stops the model once it has begun', async () => {
  const { answer, started, leaving, cancels } = await ask()
  leaving.abort()
  await expect(answer).rejects.toThrow('aborted')
  // The caller is free at once, but the cancel waits for the reply to ai.chat.
  expect(cancels()).toBe(0)
  started.answer({ accepted: true })
  // Polled, since the cancel is sent in a later step after the reply arrives.
  await expect.poll(cancels).toBe(1)
})
