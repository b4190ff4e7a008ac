// A chat and the connection that it was started on, with a real database and a scripted model.

import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { startHandlers } from '../../../tests/support/handlers'
import { delta, HeldAnswer, startModelServer } from '../../../tests/support/model-server'
import { createPostgresDatabase, runOnPostgres } from '../../../tests/support/servers'
import { postgresConfig } from '../../../tests/support/worker'
import type { AiEvent } from '../../shared/ai/ai-event'
import { setAiToolExecutor } from '../ai/chat/execute-tool-call'
import { createAiToolExecutor } from '../ai/tools/tool-executor'

/**
 * One application, store and model server are shared by all the tests below, so whatever a test
 * changes has to be reset in beforeEach or by the test itself.
 */
const { ask, store, session, pushed } = await startHandlers()
const { settings } = store
const model = await startModelServer()
// The executor gets the same session and settings as the handlers, so a tool call reads from the
// connection that the tests open.
setAiToolExecutor(createAiToolExecutor({ session, settings }))

const connect = (id: string, database: string) =>
  ask('ketrel:conn:connect', { ...postgresConfig('postgres18', database), id, name: id })
let database: string

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  await runOnPostgres(
    'postgres18',
    database,
    "CREATE TABLE people AS SELECT 'ann@example.org' email",
  )
  settings.setSetting('aiProvider', 'local')
  settings.setSetting('aiLocalUrl', model.url)
  settings.setSetting('aiLocalModel', 'scripted')
  settings.setSetting('auditAllConnections', true)
})
beforeEach(async () => {
  // Emptied in place, because the handlers and the model server keep adding to and reading from
  // these same arrays.
  for (const list of [pushed, model.requests, model.answers]) list.length = 0
  // Both connections may share rows. When the user moves to payroll, a refusal can therefore come
  // only from the change of connection and not from a lack of consent.
  settings.setSetting('connectionAiRowData', { shop: true, payroll: true })
  settings.setSetting('connectionTags', {})
  await connect('shop', database)
})

const schema = {
  schemas: [{ name: 'public' }],
  tables: [{ schema: 'public', name: 'people', kind: 'table', rowCountEstimate: null }],
  columns: [],
} as const
const chat = () =>
  ask('ketrel:ai:chat', {
    requestId: 'r',
    messages: [{ role: 'user', content: 'Who is there?' }],
    schema: { ...schema, tables: [...schema.tables], schemas: [...schema.schemas], columns: [] },
  })
/**
 * Waits until the last pushed event closes the chat. While nothing has been pushed, the
 * destructuring throws, and waitFor simply tries again.
 */
const end = () =>
  vi.waitFor(() => {
    const { kind } = pushed.at(-1)?.payload as AiEvent
    expect(['done', 'error']).toContain(kind)
  })
const readPeople = {
  id: 'c1',
  function: { name: 'query_database', arguments: '{"sql":"SELECT email FROM people"}' },
}
/**
 * The first request carries the question, and the second goes out after the tool has run, so its
 * last message is what the model gets to see of the result.
 */
const toolResult = () => model.requests[1]!.messages.at(-1)!.content

test('the model reads real rows, masked', async () => {
  model.answers.push({ calls: [{ name: 'query_database', args: { sql: 'TABLE people' } }] }, 'Ann')
  await expect(chat()).resolves.toEqual({ accepted: true })
  await end()
  expect(model.requests[0]!.messages[0]!.content).toContain('public.people')
  expect(toolResult()).toContain('a•••@example.org')
})

// Each case gives the end of the test's name, what the user does meanwhile, and a part of the
// refusal. The connects are not awaited on purpose: the tool call has to cope with a connection
// that is still being made.
test.each([
  ['who connects elsewhere', () => void connect('payroll', database), 'connection changed'],
  [
    'who points the connection at another database',
    () => void connect('shop', 'postgres'),
    'connection changed',
  ],
  [
    'who takes the consent back',
    () => settings.setSetting('connectionAiRowData', {}),
    'not enabled',
  ],
])('the model reads nothing more of a user %s', async (_, act, refusal) => {
  // The held answer stops between the tool call and the end of the turn. The user acts in that
  // gap, after the chat was accepted with full access but before the tool runs.
  const held = new HeldAnswer()
  model.answers.push(held, 'Sorry')
  await chat()
  await held.send(delta({ tool_calls: [readPeople] }))
  act()
  await held.finish('tool_calls')
  await end()
  expect(toolResult()).toContain(refusal)
  // The address must be missing even in its masked form, which would still contain example.org.
  expect(toolResult()).not.toContain('example.org')
})

test('production keeps its schema until rows may leave as well', async () => {
  settings.setSetting('connectionTags', { shop: 'prod' })
  settings.setSetting('connectionAiRowData', {})
  model.answers.push('Nobody')
  await chat()
  await end()
  // One message and no tools are left, so nothing describes the tables to the model.
  expect(model.requests[0]!.messages).toHaveLength(1)
  expect(model.requests[0]!.tools).toBeUndefined()
})

test('a chat that cannot start says why before its answer', async () => {
  settings.setSetting('aiLocalModel', '')
  await expect(chat()).resolves.toEqual({ accepted: false })
  expect(pushed).toMatchObject([
    {
      payload: {
        kind: 'error',
        requestId: 'r',
        message: expect.stringContaining('No local model'),
      },
    },
  ])
  // Put back by hand, because beforeEach does not set the model.
  settings.setSetting('aiLocalModel', 'scripted')
})

test("an approved query is audited as the assistant's", async () => {
  const sql = 'SELECT email FROM people'
  await expect(ask('ketrel:ai:run-readonly', sql)).resolves.toMatchObject({ rowCount: 1 })
  // Covers no statement, two statements that are each allowed alone, and a single one that writes.
  for (const refused of ['', `${sql}; ${sql}`, 'DELETE FROM people']) {
    await expect(ask('ketrel:ai:run-readonly', refused)).rejects.toThrow('only one read-only')
  }
  const rows = await store.audit.listAudit({ limit: 5, offset: 0 })
  // The expected list has one element and must match in length, so the three refused queries left
  // no row.
  expect(rows).toMatchObject([{ statement: sql, source: 'ai' }])
})
