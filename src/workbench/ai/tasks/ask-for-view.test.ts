/*
 * Runs askForView against a test session store and plays the answer of the assistant. The helper
 * connects, starts the request, waits for the chat call on the bridge, and routes the answer back
 * under the same requestId. The tests then look at the prompt that was sent and the suggestion
 * that came out.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore, schemaOf } from '../../../../tests/support/session-store'
import type { AiChatRequest } from '../../../shared/ai/chat'
import { createTableTab } from '../../store/session/workbench-tab'

afterEach(() => vi.unstubAllGlobals())

const column = (name: string, ordinal: number) => ({
  schema: 'public',
  table: 'people',
  name,
  ordinal,
  dataType: 'text',
})
const secret = { column: 'email', op: '=', value: 'joe@example.com' } as const

async function ask(answer: object) {
  const { session, bridge } = await openSessionStore({
    'conn.introspect': () => ({
      ...schemaOf('public'),
      columns: [column('email', 1), column('name', 2)],
    }),
  })
  await session.getState().connectSaved('a')
  // The schema must be loaded first, since askForView reads the table's columns from the store.
  await expect.poll(() => session.getState().schema?.columns).toHaveLength(2)
  const { askForView } = await import('./ask-for-view')
  const { routeAiTaskEvent } = await import('./pending-tasks')
  const tab = { ...createTableTab(50, 'public', 'people'), filters: [{ id: 'f', ...secret }] }
  // Not awaited yet: the promise settles only after the events below, so waiting here would never
  // end.
  const suggestion = askForView('by name', tab, new AbortController().signal)
  const { args } = await bridge.held('ai.chat')
  const { requestId, messages } = args[0] as AiChatRequest
  routeAiTaskEvent({ requestId, kind: 'delta', text: JSON.stringify(answer) })
  routeAiTaskEvent({ requestId, kind: 'done' })
  return { prompt: messages[0]!.content, suggestion: await suggestion }
}

test('the value of a filter stays at home, and in the view that keeps the filter', async () => {
  // The answer repeats the email filter with its placeholder, and the suggestion must hold the
  // real value again.
  const kept = { ...secret, value: '<hidden>' }
  const named = { column: 'name', op: '=', value: 'Joe' }
  const { prompt, suggestion } = await ask({ filters: [kept, named], limit: 50 })
  expect(prompt).toContain('- Filters: email = <hidden>\n- Page size: 50')
  expect(suggestion).toMatchObject({ kind: 'view', view: { filters: [secret, named] } })
  expect(suggestion).not.toHaveProperty('view.limit') // it is so already
})

test('what changes nothing, or invents a hidden value, is not offered', async () => {
  // Both columns in their present order and no sorting equal the current view, so no change is
  // left.
  const same = await ask({ columns: ['email', 'name'], sort: [] })
  expect(same.suggestion).toMatchObject({ kind: 'none', explanation: /already looks/ })
  // Only email has a filter now, so there is no value to restore for name.
  const invented = await ask({ filters: [{ column: 'name', op: '=', value: '<hidden>' }] })
  expect(invented.suggestion).toMatchObject({ kind: 'none', explanation: /no current filter/ })
})
