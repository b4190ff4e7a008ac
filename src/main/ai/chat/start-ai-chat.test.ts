import { beforeEach, expect, test, vi } from 'vitest'
import {
  delta,
  finish,
  HeldAnswer,
  startModelServer,
  type ScriptedAnswer,
} from '../../../../tests/support/model-server'
import type { AiEvent } from '../../../shared/ai/ai-event'
import { AiChatRequest } from '../../../shared/ai/chat'
import { cancelAiChat, cancelAllAiChats } from '../actions/running-chats'
import { submitAiActionResult } from '../actions/submit-action-result'
import type { AiChatOptions } from './chat-options'

const server = await startModelServer()
vi.stubEnv('KETREL_AI_ENDPOINT', server.chatUrl) // read once, by the import
/**
 * Static imports are hoisted above all other statements, so these modules have to be loaded
 * dynamically to come after the stubbed variable.
 */
const { startAiChat } = await import('./start-ai-chat')
const { setAiToolExecutor } = await import('./execute-tool-call')
const { setCliChatRunner } = await import('./pump-cli')

const KEY = 'sk-or-secret'
const events: AiEvent[] = []
const window = {
  isDestroyed: false,
  push: (_: string, event: unknown) => events.push(event as AiEvent),
}
/**
 * The default result of the tool. Clearing the mocks forgets the recorded calls but keeps this
 * implementation.
 */
const readDatabase = vi.fn(async (_name: string, _args: Record<string, unknown>) => '{"rows":[]}')
setAiToolExecutor(readDatabase)

beforeEach(() => {
  // Chats are cancelled before the lists are emptied, so that one left running by the previous
  // test cannot add to them afterwards.
  cancelAllAiChats()
  vi.clearAllMocks()
  // Emptied in place, because the window above and the tests hold on to these same arrays.
  for (const list of [events, server.answers, server.requests]) list.length = 0
})

const options: AiChatOptions = {
  provider: 'openrouter',
  localUrl: server.url,
  localModel: 'small',
  allowSchema: true,
  allowChanges: true,
  allowRowData: true,
}

function start(
  request: Partial<AiChatRequest> = {},
  changed: Partial<AiChatOptions> = {},
  key = KEY,
) {
  // Parsed with the real schema, so that defaults and checks apply as they do for a genuine
  // request.
  const req = AiChatRequest.parse({
    requestId: 'r',
    messages: [{ role: 'user', content: 'How many orders?' }],
    ...request,
  })
  return startAiChat(window, req, key, 'big', { ...options, ...changed })
}

/**
 * Throwing makes waitFor try again until the last event is an ending. A test that starts a second
 * chat has to empty the events first, or the ending of the first one satisfies this at once.
 */
const end = () =>
  vi.waitFor(() => {
    const last = events.at(-1)
    if (last?.kind !== 'done' && last?.kind !== 'error') throw new Error('The chat goes on.')
    return last
  })
const text = () => events.map((event) => (event.kind === 'delta' ? event.text : '')).join('')
const counts = { name: 'query_database', args: { sql: 'SELECT count(*) FROM orders' }, id: 'c1' }
/**
 * That something does not happen cannot be waited for, so the tests give a stray event or request
 * 50 ms to show up.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 50))

test('reads for the model, tells it new notes, and streams what it says', async () => {
  const reasoning = { type: 'reasoning.text', text: 'count them', signature: 's' }
  server.answers.push(
    {
      frames: [
        delta({ content: 'Let me look.', reasoning_details: [reasoning] }),
        delta({
          tool_calls: [{ id: 'c1', function: { name: counts.name, arguments: '{"sql":1}' } }],
        }),
        finish('tool_calls'),
      ],
    },
    'There are 7.',
  )
  let notes = 'Orders are never deleted.'
  // The note changes while the tool runs, which is between the two requests, so the second prompt
  // shows whether notes are read anew.
  readDatabase.mockImplementationOnce(async () => {
    notes = 'Drafts do not count.'
    return '{"rowCount":1}'
  })
  const memory = () => ({ text: notes, count: 1 })
  expect(start({}, { memory })).toEqual({ accepted: true })
  await expect(end()).resolves.toEqual({ kind: 'done', requestId: 'r' })

  // Neither scripted answer contains the line break; it is put between the texts of two rounds.
  expect(text()).toBe('Let me look.\nThere are 7.')
  const [first, second] = server.requests
  expect(first).toMatchObject({ model: 'big', stream: true })
  expect(first!.headers).toMatchObject({ authorization: `Bearer ${KEY}`, 'x-title': 'Ketrel' })
  expect(first!.messages[0]!.content).toContain('never deleted')
  const [system, ...rest] = second!.messages
  expect(system!.content).toContain('Drafts')
  expect(system!.content).not.toContain('never deleted')
  // The reasoning details have to go back with the assistant's message as they came, and the
  // tool's result has to carry the id of its call.
  expect(rest).toMatchObject([
    { role: 'user' },
    { role: 'assistant', tool_calls: [{ id: 'c1' }], reasoning_details: [reasoning] },
    { role: 'tool', tool_call_id: 'c1', content: '{"rowCount":1}' },
  ])
})

test('a model that can call no tools is asked once more, for SQL in words', async () => {
  const error = { message: 'registry.ollama.ai/library/small:latest does not support tools' }
  server.answers.push({ status: 400, body: JSON.stringify({ error }) }, 'SELECT 1')
  const schema = {
    schemas: [{ name: 'public' }],
    tables: [{ schema: 'public', name: 'orders', kind: 'table', rowCountEstimate: null }],
    columns: [],
  }
  start({ agent: true, schema: schema as never }, { provider: 'local' })
  await expect(end()).resolves.toMatchObject({ kind: 'done' })
  expect(text()).toBe('SELECT 1')
  const [first, second] = server.requests
  expect(first!.tools).toBeDefined()
  expect(second!.tools).toBeUndefined()
  // In this pattern [^]* also spans line breaks, so the instruction and the table may stand in
  // different lines of the prompt.
  expect(second!.messages[0]!.content).toMatch(/just the SQL[^]*public\.orders/)
  expect(second!.messages[0]!.content).not.toContain('propose_change')
})

test('a change is offered only where something can be changed', async () => {
  server.answers.push('Yes', 'No')
  const offered = () => server.requests.at(-1)!.tools!.map((tool) => tool.function.name)
  start({ agent: true })
  await end()
  expect(offered()).toContain('propose_change')
  // Without this, the next end would return the "done" of the first chat before the second has
  // sent its request.
  events.length = 0
  start({ agent: true }, { allowChanges: false })
  await end()
  expect(offered()).not.toContain('propose_change')
  expect(server.requests.at(-1)!.messages[0]!.content).not.toContain('propose_change:')
})

test('a model that never stops calling tools is asked for its answer at last', async () => {
  server.answers.push(...Array(6).fill({ calls: [counts] }))
  start()
  await expect(end()).resolves.toMatchObject({
    message: expect.stringContaining('kept calling tools'),
  })
  expect(readDatabase).toHaveBeenCalledTimes(5)
  // Five rounds offer the one tool and run it. The sixth request offers none, and as the script
  // answers even that with a call, the chat ends with an error.
  expect(server.requests.map(({ tools }) => tools?.length ?? 0)).toEqual([1, 1, 1, 1, 1, 0])
})

// Each row is an answer that must not pass for a complete one. With no frames there is no finish
// reason, so finished throws. The lost piece starts with a brace but is no JSON, which marks a
// gap, and the chat fails although the text "a" and a proper finish follow.
test.each<[string, ScriptedAnswer, string]>([
  [
    'a refused key',
    { status: 401, body: `{"error":{"message":"Bad key ${KEY}"}}` },
    'HTTP 401: Bad key ***',
  ],
  ['a gateway that says nothing', { status: 502, body: '' }, 'OpenRouter HTTP 502: Bad Gateway'],
  ['nothing at all', { frames: [] }, 'broke off'],
  ['no text', { frames: [delta({ content: null, reasoning: 'Hm' }), finish('stop')] }, 'no answer'],
  ['only thoughts', { frames: [delta({ content: '' }), finish('length')] }, 'output limit'],
  [
    'half a statement',
    { frames: [delta({ content: 'DELETE FROM t' }), finish('length')] },
    'cut off',
  ],
  [
    'a lost piece',
    { frames: ['data: {"choi', delta({ content: 'a' }), finish('stop')] },
    'missing',
  ],
  ['an unknown tool', { calls: [{ name: 'drop_database', args: {} }] }, 'drop_database'],
])('%s ends with a sentence', async (_, answer, words) => {
  server.answers.push(answer)
  start()
  await expect(end()).resolves.toMatchObject({
    kind: 'error',
    message: expect.stringContaining(words),
  })
  expect(readDatabase).not.toHaveBeenCalled()
})

test('a local model gets no key, and its death is told', async () => {
  server.answers.push('Hello')
  start({ model: 'ignored' }, { provider: 'local' }, '')
  await end()
  // The model comes from the options, neither from the request nor from the default "big".
  expect(server.requests[0]).toMatchObject({ model: 'small' })
  expect(server.requests[0]!.headers).not.toHaveProperty('authorization')

  events.length = 0
  // Nothing normally listens on port 1, so the connection is refused and the error carries the
  // syscall that isUnreachable looks for.
  const nobody = 'http://127.0.0.1:1/v1'
  start({}, { provider: 'local', localUrl: nobody })
  await expect(end()).resolves.toMatchObject({
    message: `Could not reach the local model at ${nobody}. Is Ollama (or LM Studio) running?`,
  })
})

test('a task has no tools, no images, room for its answer, and knows the engine', async () => {
  server.answers.push('SELECT 1', 'SELECT 1')
  const image = { type: 'image_url', image_url: { url: 'data:image/png;base64,AAAA' } } as const
  const content = [image, { type: 'text', text: 'SELEC 1' } as const]
  start({ task: 'fix-sql', agent: true, messages: [{ role: 'user', content }] })
  await end()
  events.length = 0
  // 8 characters repeated 500 times make 4000, which raises the limit for the answer from 1200
  // tokens to 2000.
  const long = 'SELEC 1 '.repeat(500) // its repair is as long
  start({ task: 'fix-sql', engine: 'mysql', messages: [{ role: 'user', content: long }] })
  await end()
  expect(server.requests).toMatchObject([
    { max_tokens: 1200, messages: [{ role: 'system' }, { content: 'SELEC 1' }] },
    { max_tokens: 2000, messages: [{ content: expect.stringContaining('MySQL') }, {}] },
  ])
  expect(server.requests.map(({ tools }) => tools)).toEqual([undefined, undefined])
})

test('a cancelled chat falls silent at once, and its successor is heard', async () => {
  const [old, next] = [new HeldAnswer(), new HeldAnswer()]
  server.answers.push(old, next)
  start()
  await old.say('one')
  await vi.waitFor(() => expect(text()).toBe('one'))
  // Starting under an id in use cancels the old chat. When the old run ends, it finds another
  // handle under its id and leaves the new one's entry alone.
  start() // the same request id
  await old.leftAlone
  await next.say('two')
  await vi.waitFor(() => expect(text()).toBe('onetwo'))
  cancelAiChat('r')
  await next.leftAlone
  await settled()
  // There is no "done" or "error" for either chat, since send drops whatever comes after the
  // abort.
  expect(events.map(({ kind }) => kind)).toEqual(['delta', 'delta'])
})

test('an action waits for the user, whose answer the model hears', async () => {
  const change = { name: 'propose_change', args: { sql: 'DELETE FROM t', summary: '' }, id: 'c1' }
  // The first two answers serve the first chat, the third the second. The empty one would be an
  // error elsewhere, but here it follows an action that the user has seen.
  server.answers.push({ calls: [change] }, { frames: [finish('stop')] }, { calls: [change] })
  start({ agent: true })
  const card = () => vi.waitFor(() => expect(events.at(-1)).toMatchObject({ kind: 'action' }))
  await card()
  submitAiActionResult({
    requestId: 'r',
    callId: 'c1',
    outcome: 'rejected',
    note: 'Not that table',
  })
  await expect(end()).resolves.toMatchObject({ kind: 'done' }) // the card says enough
  expect(server.requests[1]!.messages.at(-1)!.content).toContain('Not that table')

  start({ agent: true })
  await card()
  cancelAiChat('r')
  await settled()
  // Two requests of the first chat and one of the second. A fourth would mean that the cancelled
  // wait had gone on to the model.
  expect(server.requests).toHaveLength(3)
  expect(events.at(-1)).toMatchObject({ kind: 'action' })
})

test('a coding agent gets the whole chat and calls back for its tools', async () => {
  setCliChatRunner(
    async ({ send, requestId, system, history, tools, executeCall, signal, ...cli }) => {
      // A failed expectation in here is thrown into the chat and becomes its error event, so it
      // surfaces below as a message other than "The program stopped."
      expect(cli).toMatchObject({ provider: 'codex', model: 'fast', maxRounds: 5 })
      expect(history).toMatchObject([{ role: 'system', content: system }, { role: 'user' }])
      const [tool] = tools
      const call = { id: 'c1', name: tool!.function.name, arguments: '{"sql":"SELECT 1"}' }
      send({ kind: 'delta', requestId, text: await executeCall(call, signal) })
      throw new Error('The program stopped.')
    },
  )
  const choices = async () => ({ model: 'fast' })
  const cli = { choices, binaryOverride: '', userData: '/data', appVersion: '1.0.0' }
  start({}, { provider: 'codex', cli, memory: () => ({ text: 'Notes', count: 1 }) }, '')
  await expect(end()).resolves.toMatchObject({ kind: 'error', message: 'The program stopped.' })
  expect(text()).toBe('{"rows":[]}')
})

// Rows without a key get a single blank, which counts as none after trimming. The shortened key
// fails on its ellipsis, which is outside the printable ASCII range.
test.each<[string, Partial<AiChatOptions>, string, key?: string]>([
  ['no key', {}, 'no OpenRouter API key configured'],
  ['a shortened key', {}, 'Paste it again', 'sk-or-v1-abc…xyz'],
  ['no model', { provider: 'local', localModel: ' ' }, 'No local model set'],
  ['another computer', { provider: 'local', localUrl: 'http://10.0.0.2/v1' }, 'Nothing was sent'],
  ['no program', { provider: 'codex' }, 'The CLI provider is not set up.'],
])('%s: refused at once', (_, changed, words, key = ' ') => {
  // The refusal is the return value itself, so there is no event to wait for.
  expect(start({}, changed, key)).toEqual({
    accepted: false,
    reason: expect.stringContaining(words),
  })
})
