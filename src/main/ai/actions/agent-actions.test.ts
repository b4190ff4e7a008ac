// A card from the model's call to the answer that the model reads, and one of an outside client.

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AiEvent } from '../../../shared/ai/ai-event'
import { markExternalApproved, startExternalAction } from './external-actions'
import { runAgentAction, type AgentActionOptions } from './run-agent-action'
import { cancelAiChat, cancelAllAiChats, inflight, pendingActions } from './running-chats'
import { shapeAgentActionResult } from './shape-action-result'
import { submitAiActionResult } from './submit-action-result'

let events: AiEvent[]
/**
 * `push` returns the new length, so `void` drops it and the function fits the `send` type.
 */
const send = (event: AiEvent) => void events.push(event)
beforeEach(() => void (events = []))
// A card left unanswered would keep its entry in this shared map and reach the next test, so every
// test must settle each card it opens.
afterEach(() => expect(pendingActions.size).toBe(0))

/**
 * Runs one action as a chat would and parses the JSON text the model would read. Request and call
 * ids are fixed, so two cards open at once would share one key; a test must settle the first
 * before it calls again. Unless a controller is passed, the signal is a fresh one that nothing
 * aborts.
 */
function call(
  name: string,
  args: Record<string, unknown>,
  options: AgentActionOptions = {},
  { signal } = new AbortController(),
) {
  const chat = { send, req: { requestId: 'chat', engine: 'postgres' as const }, signal, options }
  const answer = runAgentAction({ ...chat, call: { id: '1', name }, args, windowGone: () => false })
  return answer.then((text) => JSON.parse(text) as unknown)
}
/**
 * `runAgentAction` awaits the guard, even an absent one, before it registers and sends the card.
 * Waiting for `setImmediate` lets those promise steps finish; an answer submitted earlier would
 * find no pending card.
 */
const settled = () => new Promise(setImmediate)
const answerTo = { requestId: 'chat', callId: '1' }

test('an action waits for the user, and only his first answer counts', async () => {
  const args = { sql: 'DELETE FROM t', summary: 'All rows' }
  const result = call('propose_change', args)
  await settled()
  expect(events).toEqual([{ kind: 'action', ...answerTo, name: 'propose_change', args }])
  expect(submitAiActionResult({ ...answerTo, callId: '2', outcome: 'applied' })).toBe(false)
  expect(submitAiActionResult({ ...answerTo, outcome: 'rejected', note: 'Not now' })).toBe(true)
  expect(submitAiActionResult({ ...answerTo, outcome: 'applied' })).toBe(false)
  expect(await result).toEqual({ outcome: 'rejected', note: 'Not now' })
})

test('a broken answer fails its card, and a cancelled chat answers its own', async () => {
  const broken = call('open_in_editor', { sql: 'SELECT 1' })
  await settled()
  // True says only that a card was found for the answer. The unknown outcome still settles the
  // promise, as a failure, so the model isn't left waiting.
  expect(submitAiActionResult({ ...answerTo, outcome: 'perhaps' })).toBe(true)
  expect(await broken).toMatchObject({ outcome: 'failed' })

  const waiting = call('open_in_editor', { sql: 'SELECT 1' })
  await settled()
  const handle = new AbortController()
  // `call` goes straight to `runAgentAction`, which doesn't enter the chat in `inflight`, so the
  // test does it. This handle isn't the signal that the action listens to: the answer comes from
  // `cancelAiChat` settling the pending card.
  inflight.set('chat', handle)
  cancelAiChat('another')
  expect(handle.signal.aborted).toBe(false)
  cancelAiChat('chat')
  expect(handle.signal.aborted).toBe(true)
  expect(await waiting).toEqual({ outcome: 'cancelled', note: 'The chat was stopped.' })
})

test('a card is taken back when the agent gives up on its call', async () => {
  const handle = new AbortController()
  const result = call('propose_change', { sql: 'DELETE FROM t' }, {}, handle)
  await settled()
  // Aborting sends `withdraw` at once but leaves the promise open. Without the page's answer
  // below, `result` would never settle and the entry would stay in `pendingActions`.
  handle.abort()
  expect(events.at(-1)).toMatchObject({ kind: 'withdraw', ...answerTo })
  submitAiActionResult({ ...answerTo, outcome: 'cancelled' }) // as the page answers
  expect(await result).toEqual({ outcome: 'cancelled' })
})

// Each refusal returns before a card is registered or sent, so nothing has to be submitted and
// `events` stays empty. The checks run in order: the action itself, then the guard, then the
// notes; hence the guard case needs SQL that passes the first check.
test('what is refused shows no card', async () => {
  const refused = async (...action: Parameters<typeof call>) =>
    ((await call(...action)) as { error: string }).error
  const moved = async () => 'the active connection changed since this chat started'
  const memoryTools = {
    checkRemember: () => 'Already remembered.',
    resolveForget: (id: string) => ({ ok: false, error: `there is no note ${id}` }) as const,
  }
  expect(await refused('run_query', { sql: 'DROP TABLE t' })).toMatch(/^rejected: run_query is for/)
  const sql = 'SELECT 1'
  expect(await refused('run_query', { sql }, { actionGuard: moved })).toContain(
    'connection changed',
  )
  expect(await refused('remember', { text: 'a' })).toContain('memory is turned off')
  expect(await refused('remember', { text: 'a' }, { memoryTools })).toContain('Already remembered')
  expect(await refused('forget', { id: 'm:1' }, { memoryTools })).toContain('there is no note m:1')
  expect(events).toEqual([])
})

test('a card about a note shows the whole note, and the model learns its reference', async () => {
  const memoryTools = {
    checkRemember: () => null,
    resolveForget: () => ({ ok: true, id: 'abcdef123', text: 'Prices are net.' }) as const,
  }
  const forget = call('forget', { id: 'm:abcdef' }, { memoryTools })
  await settled()
  // The card carries the full id and text that `resolveForget` found, not the short reference that
  // the model passed.
  expect(events).toMatchObject([{ args: { id: 'abcdef123', text: 'Prices are net.' } }])
  submitAiActionResult({ ...answerTo, outcome: 'applied' })
  expect(await forget).toEqual({ forgotten: true })

  const remember = call('remember', { text: ' Prices  are net. ' }, { memoryTools })
  await settled()
  expect(events.at(-1)).toMatchObject({ args: { text: 'Prices are net.' } })
  submitAiActionResult({ ...answerTo, outcome: 'applied', memoryId: 'fedcba987' })
  // The model gets 'm:' and the first six characters of the stored id: 'fedcba987' becomes
  // 'm:fedcba'.
  expect(await remember).toEqual({ remembered: true, id: 'm:fedcba' })
})

test('rows and the words of the database only leave where the user allows it', () => {
  const data = { columns: ['email'], rows: [['ada@x.org']], rowCount: 1 }
  const dbError = 'duplicate key: ada@x.org, bob@x.org\nDETAIL: more'
  const maskRows = vi.fn(() => [['masked']])
  const shape = (answer: object, rowData: boolean, schema = true) =>
    JSON.parse(
      shapeAgentActionResult(
        { ...answerTo, outcome: 'failed', ...answer },
        {
          rowData,
          schema,
          released: ['bob@x.org'],
          maskRows,
          maskNames: (columns) => columns.map(({ name }) => name),
        },
      ),
    )

  // Without row data the message shrinks to a label and the usual code of its rule, since it names
  // no SQLSTATE itself.
  expect(shape({ dbError }, false)).toEqual({ outcome: 'failed', note: 'duplicate key (23505)' })
  // With row data the first line stays, but an address is masked unless it was released: ada
  // becomes '***', bob is kept, and the DETAIL line is dropped.
  expect(shape({ dbError }, true)).toEqual({
    outcome: 'failed',
    note: 'duplicate key: ***, bob@x.org',
  })
  const note = '"limit" must be a whole number from 1 to 1000.' // by Ketrel itself
  expect(shape({ note }, true)).toEqual({ outcome: 'failed', note })
  const applied = { outcome: 'applied', data }
  expect(shape(applied, true)).toMatchObject({ outcome: 'applied', rows: [{ email: 'masked' }] })
  expect(shape(applied, false)).toEqual({ outcome: 'applied', columns: ['email'], rowCount: 1 })
  expect(shape(applied, false, false)).toEqual({ outcome: 'applied', rowCount: 1 })
  const page = { ...applied, data: { ...data, isCut: true } }
  expect(shape(page, false, false)).toEqual({ outcome: 'applied', rowCount: 1, truncated: true })
  // A pivot turns row values into column headings, so with row data off the heading is replaced
  // although column names may be shown.
  const pivoted = { ...data, columns: ['ada@x.org'], pivotedFrom: ['email'] }
  const names = { columns: ['(a value)'], rowCount: 1 }
  expect(shape({ outcome: 'applied', data: pivoted }, false)).toMatchObject(names)
  // `sources` runs parallel to `columns`, so a column renamed to 'x' still reaches the masking
  // with its origin 'email'. A missing type name arrives as an empty string.
  shape(
    { outcome: 'applied', data: { ...data, columns: ['x'], sources: [[{ name: 'email' }]] } },
    true,
  )
  expect(maskRows).toHaveBeenLastCalledWith(
    [{ name: 'x', dataTypeName: '', sources: [{ name: 'email' }] }],
    data.rows,
  )
})

test('an outside client can take its card back until the user approves it', async () => {
  vi.useFakeTimers()
  const propose = () => {
    const request = { client: 'Editor', connectionId: 'a', engine: 'postgres' }
    const args = { sql: 'DELETE FROM t' }
    const started = startExternalAction({ win: { send }, ...request, name: 'propose_change', args })
    if (!started.ok) throw new Error(started.note)
    return started.action
  }
  try {
    const first = propose()
    expect(events.map(({ kind }) => kind)).toEqual(['external', 'action'])
    expect(first.withdraw('Gave up')).toBe(true)
    // A repeated withdrawal sends its event again but keeps the first timer, so the card is
    // cancelled 5,000 ms after the first one.
    expect(first.withdraw('Gave up')).toBe(true)
    vi.advanceTimersByTime(5_000)
    expect(await first.result).toMatchObject({ outcome: 'cancelled', note: 'Gave up' })
    expect(events.slice(2).map(({ kind }) => kind)).toEqual(['withdraw', 'withdraw', 'done'])

    const second = propose()
    const { requestId, callId } = second
    second.withdraw('Gave up')
    expect(markExternalApproved(requestId, callId)).toBe(true) // just in time
    // The timer of the withdrawal does fire here, but finds the card approved and leaves it open
    // for the real result.
    vi.advanceTimersByTime(60_000)
    expect(second.withdraw('Again')).toBe(false)
    submitAiActionResult({ requestId, callId, outcome: 'applied' })
    expect(await second.result).toMatchObject({ outcome: 'applied' })
    // Answering removes the card's entry, so a late approval finds nothing.
    expect(markExternalApproved(requestId, callId)).toBe(false)

    const third = propose()
    cancelAllAiChats()
    expect(await third.result).toMatchObject({ outcome: 'cancelled' })
  } finally {
    // Runs even when an expectation fails, so that the fake clock doesn't reach later tests.
    vi.useRealTimers()
  }
})
