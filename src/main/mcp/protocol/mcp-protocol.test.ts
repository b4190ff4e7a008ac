/*
 * Tests the handler and the HTTP server together, through real requests to a port on the loopback
 * interface. The one tool behind them never ends by itself: each call is put into `calls` and
 * stays open until a test finishes it or its signal aborts. All tests share that array, the
 * handler and the server, so their order counts: the first ones expect that no call was made, and
 * the one with four calls empties the array for the last, which counts from one again.
 */
import { once } from 'node:events'
import { request, type IncomingHttpHeaders } from 'node:http'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createMcpHttpServer } from '../server/http-server'
import { createMcpHandler, type McpCall } from './mcp-handler'
import { textResult, type McpTool } from './tool'

/** The calls of the tool that wait for the test, the latest last. */
const calls: (McpCall & { finish: () => void })[] = []
const tool: Partial<McpTool> = { name: 'work' }
const handler = createMcpHandler({
  version: '1',
  instructions: '',
  tools: [tool as McpTool],
  // On abort the call resolves instead of rejecting, so a cancelled request still gets an answer.
  // Its text is the client's name as the handler passed it on, by which the last test sees how the
  // name was cleaned.
  callTool: (_name, _args, call) =>
    new Promise((resolve) => {
      const finish = () => resolve(textResult(call.client))
      call.signal.addEventListener('abort', finish)
      calls.push({ ...call, finish })
    }),
})
const server = createMcpHttpServer({
  handlerFor: (token) => (token === 'right' ? handler : undefined),
})
let port: number
beforeAll(async () => {
  port = await server.listen(0)
})
afterAll(() => server.close())

interface Sent {
  path?: string
  method?: string
  headers?: Record<string, string | undefined>
  body?: string | object
  signal?: AbortSignal
}

/**
 * The usual headers are odd on purpose: a lower-case scheme with two spaces and a content type
 * with a charset have to be accepted in every request that keeps them.
 */
async function send({ path = '/mcp', method = 'POST', headers = {}, body = '', signal }: Sent) {
  const usual = {
    authorization: 'bearer  right',
    'content-type': 'application/json; charset=utf-8',
  }
  // A header given as undefined removes the usual one, which is how the case without a token is
  // made.
  const entries = Object.entries({ ...usual, ...headers }).filter(
    ([, value]) => value !== undefined,
  )
  const options = { port, path, method, signal, headers: Object.fromEntries(entries) }
  // A string goes out as it is, so that a test can send broken JSON; an object is serialized
  // first.
  const sent = request(options as object).end(
    typeof body === 'string' ? body : JSON.stringify(body),
  )
  // Rejects when the request emits an error first, as it does when its signal aborts before the
  // response.
  const [response] = await once(sent, 'response')
  const answer = await text(response)
  return {
    status: response.statusCode as number,
    headers: response.headers as IncomingHttpHeaders,
    body: answer && JSON.parse(answer),
  }
}

/**
 * The default applies to undefined only: `work()` is sent with id 1, while null stays null, as the
 * case without a usable id needs.
 */
const rpc = (method: string, params?: object, id: unknown = 1) => ({
  jsonrpc: '2.0',
  id,
  method,
  ...(params && { params }),
})
const work = (id?: unknown) => rpc('tools/call', { name: 'work' }, id)

async function begin(name: string): Promise<{ 'mcp-session-id': string }> {
  const { headers } = await send({ body: rpc('initialize', { clientInfo: { name } }) })
  return { 'mcp-session-id': headers['mcp-session-id'] as string }
}

// Cases without a body send an empty one, which would be a parse error by itself. They get their
// own status because path, headers, token and method are checked before the body is read.
test.each<[string, Sent, number, string]>([
  ['another path', { path: '/mcp/' }, 404, ''],
  ['a host name of a web page', { headers: { host: 'example.org' } }, 403, 'Forbidden host.'],
  ['a web page', { headers: { origin: 'http://127.0.0.1' } }, 403, 'Forbidden origin.'],
  ['no token', { method: 'GET', headers: { authorization: undefined } }, 401, 'wrong token'],
  ['a wrong token', { headers: { authorization: 'Bearer wrong' } }, 401, 'wrong token'],
  ['a stream', { method: 'GET' }, 405, ''],
  ['a form', { headers: { 'content-type': 'text/plain' } }, 415, 'Send application/json.'],
  ['a later version', { headers: { 'mcp-protocol-version': '2026-07-28' } }, 400, 'Unsupported'],
  ['two megabytes', { body: 'x'.repeat(2_000_000) }, 413, 'Body too large.'],
  [
    'endless pieces',
    { headers: { 'transfer-encoding': 'chunked' }, body: 'x'.repeat(2_000_000) },
    ...([413, 'Body too large.'] as const),
  ],
  ['half a message', { body: '{"jsonrpc":' }, 400, 'Parse error.'],
  ['a forgotten session', { headers: { 'mcp-session-id': 'x' }, body: work() }, 404, 'Unknown'],
  ['no request id', { body: rpc('ping', undefined, null) }, 400, 'must be a string or a number'],
  ['an unknown method', { body: rpc('server/discover') }, 200, 'Method not found: server/discover'],
  ['an unknown tool', { body: rpc('tools/call', { name: 'play' }) }, 200, 'Unknown tool: play'],
  ['a notification', { body: { jsonrpc: '2.0', method: 'x' } }, 202, ''],
])('%s is answered with its error', async (_, sent, status, words) => {
  const answer = await send(sent)
  expect(answer.status).toBe(status)
  expect(answer.body === '' ? '' : answer.body.error.message).toContain(words)
  expect(calls).toHaveLength(0)
})

test('a batch is answered as one, but only in the version that has batches', async () => {
  // Three messages but two answers: the notification gets none, and the one with the wrong jsonrpc
  // value is answered with a null id.
  const body = [rpc('ping', undefined, 'a'), { jsonrpc: '2.0', method: 'x' }, { jsonrpc: '1.0' }]
  const { status, body: answers } = await send({ body })
  expect(status).toBe(200)
  expect(answers).toMatchObject([
    { id: 'a', result: {} },
    { id: null, error: { code: -32_600 } },
  ])
  const headers = { 'mcp-protocol-version': '2025-06-18' }
  expect(await send({ body, headers })).toMatchObject({ status: 400 })
})

test('four calls work at once; those that wait for the user are not among them', async () => {
  const answers = [1, 2, 3, 4].map((id) => send({ body: work(id) }))
  // The requests arrive in their own time, so the fifth may only be sent once all four are known
  // to be running.
  await expect.poll(() => calls.length).toBe(4)
  const refused = await send({ body: work(5) })
  expect(refused.body.result).toMatchObject({ isError: true, content: [{ text: /busy/ }] })
  // Now three of the four are at work, so call 6 is let in and becomes the fifth entry.
  calls[0]!.waitsForUser()
  answers.push(send({ body: work(6) }))
  await expect.poll(() => calls.length).toBe(5)
  // The splice empties the shared array while its calls are finished, so the next test starts with
  // none.
  for (const { finish } of calls.splice(0)) finish()
  const statuses = await Promise.all(answers.map(async (answer) => (await answer).status))
  expect(statuses).toEqual([200, 200, 200, 200, 200])
})

test('a call ends when its own client cancels it, or goes away', async () => {
  const [mine, other] = [await begin('<b>Mine</b>\n'), await begin('Other')]
  const answer = send({ headers: mine, body: work(7) })
  await expect.poll(() => calls.length).toBe(1)
  const cancel = { jsonrpc: '2.0', method: 'notifications/cancelled', params: { requestId: 7 } }
  // The other client uses the same request id on purpose. Its cancel has been handled once this
  // send resolves, so the check below is not just too early.
  await send({ headers: other, body: cancel })
  expect(calls[0]!.signal.aborted).toBe(false)
  await send({ headers: mine, body: cancel })
  expect((await answer).body.result.content).toEqual([{ type: 'text', text: 'b Mine /b' }])

  const leaving = new AbortController()
  const left = send({ body: work(), signal: leaving.signal })
  // The abort makes this promise reject, and without a handler that would be reported as an
  // unhandled rejection.
  left.catch(() => {})
  // Two, because the cancelled call was never taken out of the array; the new one is at index 1.
  await expect.poll(() => calls.length).toBe(2)
  leaving.abort()
  await expect.poll(() => calls[1]!.signal.aborted).toBe(true)
})
