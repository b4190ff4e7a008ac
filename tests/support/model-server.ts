// A model server on the loopback interface whose answers are known beforehand: `server.answers.push('Hello')`,
// then ask it through `aiLocalUrl` (its `url`), KETREL_AI_ENDPOINT or KETREL_AI_MODELS_URL. It streams as real
// servers do, in pieces that end anywhere, also within a character, and records what it was asked.

import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { atEnd } from './at-end'

/**
 * A text is streamed word by word. Frames are sent as they stand, each on a line of its own. A function finds its answer
 * in what the model was sent, as a model does.
 */
export type ScriptedAnswer =
  | string
  | ((request: ModelRequest) => string)
  | { readonly calls: readonly ScriptedCall[]; readonly text?: string }
  | { readonly frames: readonly string[] }
  | { readonly status: number; readonly body: string }
  | HeldAnswer

type FoundAnswer = Exclude<ScriptedAnswer, (request: ModelRequest) => string>

export interface ScriptedCall {
  readonly name: string
  readonly args: unknown
  readonly id?: string
}

export interface ModelRequest {
  readonly headers: IncomingHttpHeaders
  readonly model: string
  readonly messages: readonly {
    readonly role: string
    readonly content: string
    readonly [field: string]: unknown
  }[]
  readonly tools?: readonly { readonly function: { readonly name: string } }[]
  readonly max_tokens?: number
  readonly [field: string]: unknown
}

const BYTES_A_PIECE = 37

export async function startModelServer() {
  const answers: ScriptedAnswer[] = []
  const requests: ModelRequest[] = []
  const server = createServer(async (request, response) => {
    request.socket.setNoDelay()
    let body = ''
    for await (const part of request.setEncoding('utf8')) body += part
    if (request.method === 'GET') {
      const data = models.map((id) => (typeof id === 'string' ? { id } : id))
      response.setHeader('Content-Type', 'application/json').end(JSON.stringify({ data }))
      return
    }
    const asked: ModelRequest = { headers: request.headers, ...JSON.parse(body) }
    requests.push(asked)
    const answer = answers.shift() ?? { status: 500, body: 'No answer is left.' }
    await sendAnswer(response, typeof answer === 'function' ? answer(asked) : answer)
  })
  const models: unknown[] = ['scripted']
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const stop = () => {
    server.close()
    server.closeAllConnections()
  }
  atEnd(stop)
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`
  return {
    url,
    chatUrl: `${url}/chat/completions`,
    modelsUrl: `${url}/models`,
    /** The answers to come, in the order of the requests. */
    answers,
    requests,
    /** What the list of models holds: names, or whole entries. */
    models,
    stop,
  }
}

/** An answer that the test writes while it is being read. */
export class HeldAnswer {
  /** Started by the server, once the request has arrived. */
  begin = (_response: ServerResponse) => {}
  readonly #response = new Promise<ServerResponse>((resolve) => (this.begin = resolve))
  readonly asked = this.#response.then(() => {})
  /** Settles when the client stops reading, because the chat was cancelled. */
  readonly leftAlone = this.#response.then((response) => once(response, 'close'))

  say(text: string): Promise<void> {
    return this.send(delta({ content: text }))
  }

  async send(frame: string): Promise<void> {
    const response = await this.#response
    response.write(`${frame}\n\n`)
  }

  async finish(reason = 'stop'): Promise<void> {
    const response = await this.#response
    response.end(`${finish(reason)}\n\ndata: [DONE]\n\n`)
  }
}

/** A frame with one piece of the answer, for `frames`. */
export function delta(piece: Readonly<Record<string, unknown>>): string {
  return `data: ${JSON.stringify({ choices: [{ index: 0, delta: piece }] })}`
}

export function finish(reason: string | null): string {
  return `data: ${JSON.stringify({ choices: [{ index: 0, delta: {}, finish_reason: reason }] })}`
}

async function sendAnswer(response: ServerResponse, answer: FoundAnswer): Promise<void> {
  if (typeof answer === 'object' && 'status' in answer) {
    response.writeHead(answer.status).end(answer.body)
    return
  }
  response.writeHead(200, { 'Content-Type': 'text/event-stream' })
  response.flushHeaders()
  if (answer instanceof HeldAnswer) return answer.begin(response)
  const bytes = Buffer.from(framesOf(answer).join('\n\n') + '\n\n')
  for (let sent = 0; sent < bytes.length; sent += BYTES_A_PIECE) {
    if (response.destroyed) return
    response.write(bytes.subarray(sent, sent + BYTES_A_PIECE))
    await nextTurn()
  }
  response.end()
}

function framesOf(answer: Exclude<FoundAnswer, HeldAnswer | { status: number }>): string[] {
  if (typeof answer === 'object' && 'frames' in answer) return [...answer.frames]
  const { text, calls } = typeof answer === 'string' ? { text: answer, calls: [] } : answer
  const words = text?.split(/(?<=\S)(?=\s)/) ?? []
  return [
    ': SCRIPTED PROCESSING',
    ...words.map((content) => delta({ role: 'assistant', content })),
    ...calls.flatMap(callFrames),
    finish(calls.length > 0 ? 'tool_calls' : 'stop'),
    'data: [DONE]',
  ]
}

/** The name first, then the arguments in two halves. */
function callFrames({ name, args, id }: ScriptedCall, index: number): string[] {
  const json = JSON.stringify(args)
  const half = json.length >> 1
  const call = { index, id: id ?? `call-${++madeCalls}`, type: 'function' }
  const pieces = [
    { ...call, function: { name, arguments: '' } },
    { index, function: { arguments: json.slice(0, half) } },
    { index, function: { arguments: json.slice(half) } },
  ]
  return pieces.map((piece) => delta({ content: null, tool_calls: [piece] }))
}

let madeCalls = 0
