// Takes one message of the client to the server, and speaks for the server where it cannot be reached. A server
// that was started anew does not know the client any more: the relay introduces it again, unnoticed.

import { request } from 'node:http'
import { text as textOf } from 'node:stream/consumers'
import { isRecord } from '../../../shared/is-record'
import { isRequestId, RPC, rpcError } from '../protocol/json-rpc'
import { findServer, type Endpoint } from './find-server'

const NOT_RUNNING = 'Open Ketrel and turn on the MCP server in Settings.'
const BRIDGE_ERROR = -32_000

interface Answer {
  readonly status: number
  readonly text: string
  readonly sessionId: string | undefined
}

/** The relay resolves to what the client is to read, or to undefined where it expects nothing. */
export function createRelay(dataFolder: string): (line: string) => Promise<unknown> {
  // These three live as long as the relay and are shared by all its calls. Only introduce writes
  // them, and send reads the last two.
  let introduction: string | undefined // the client's last `initialize`
  let sessionId: string | undefined
  let version: string | undefined

  return async (line) => {
    const message = parsed(line)
    // No id could be read from such a line, so the error carries null.
    if (message === undefined) return rpcError(null, RPC.parse, 'Parse error.')
    const { id, method } = isRecord(message) ? message : {}
    // A notification has no id and a response has no method, so neither gets an answer, not even
    // an error when the server is down. A batch counts as wanting one, and its error then carries
    // a null id.
    const wantsAnswer =
      Array.isArray(message) || (isRecord(message) && typeof method === 'string' && 'id' in message)
    const fail = (words: string) =>
      wantsAnswer ? rpcError(isRequestId(id) ? id : null, BRIDGE_ERROR, words) : undefined

    // Looked up anew for each message, so a changed port or token is picked up with the next line.
    const endpoint = findServer(dataFolder)
    if (!endpoint) return fail(NOT_RUNNING)
    const isIntroduction = method === 'initialize'
    try {
      let answer = await (isIntroduction ? introduce(endpoint, line) : send(endpoint, line))
      // This happens once per message: if the repeated send gets a 404 too, the client reads that
      // as an error. An `initialize` is not repeated, since it is itself the introduction.
      if (answer.status === 404 && introduction !== undefined && !isIntroduction) {
        const { status } = await introduce(endpoint, introduction)
        if (status === 200) await send(endpoint, INTRODUCED)
        // By now introduce has replaced the session id, so the same line goes out under the new
        // session.
        answer = await send(endpoint, line)
      }
      return readAnswer(answer, fail)
    } catch {
      return fail(NOT_RUNNING)
    }
  }

  async function introduce(endpoint: Endpoint, line: string): Promise<Answer> {
    const answer = await post(endpoint, line)
    // Reached only once the post has succeeded, so a failed connection leaves the former
    // introduction and session in place.
    introduction = line
    // Overwritten even with undefined, so that an old session id is not sent on. The version below
    // changes only if the answer names one.
    sessionId = answer.sessionId
    const body = parsed(answer.text)
    const result = isRecord(body) ? body.result : undefined
    const negotiated = isRecord(result) ? result.protocolVersion : undefined
    if (typeof negotiated === 'string') version = negotiated
    return answer
  }

  function send(endpoint: Endpoint, line: string): Promise<Answer> {
    return post(endpoint, line, {
      ...(sessionId !== undefined && { 'Mcp-Session-Id': sessionId }),
      ...(version !== undefined && { 'MCP-Protocol-Version': version }),
    })
  }
}

const INTRODUCED = JSON.stringify({ jsonrpc: '2.0', method: 'notifications/initialized' })

function readAnswer({ status, text }: Answer, fail: (words: string) => unknown): unknown {
  if (status === 401) {
    return fail('Ketrel refused the token. Restart this client so it picks up the new one.')
  }
  if (status === 202) return undefined
  const body = parsed(text)
  // The client cannot match an error without an id to its request. Such an error is worded anew
  // under the request's own id: status 400 with the message "Bad" becomes "Ketrel refused the
  // request (400): Bad".
  const isAboutRequest = isRecord(body) && (body.id ?? null) === null
  if (text.trim() === '' || (status >= 400 && isAboutRequest)) {
    const error = isRecord(body) ? body.error : undefined
    const reason = isRecord(error) && typeof error.message === 'string' ? `: ${error.message}` : ''
    return fail(`Ketrel refused the request (${status})${reason}`)
  }
  return body ?? fail('Ketrel sent an answer this bridge could not read.')
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text) as unknown
  } catch {
    // JSON has no undefined, so this result cannot be confused with a parsed null.
    return undefined
  }
}

/** Each message gets a new connection: one that was kept open might belong to a server that has gone. */
function post(
  { port, token }: Endpoint,
  body: string,
  headers: Record<string, string> = {},
): Promise<Answer> {
  const options = {
    host: '127.0.0.1',
    port,
    path: '/mcp',
    method: 'POST',
    agent: false,
    headers: {
      Authorization: `Bearer ${token}`,
      'Content-Type': 'application/json',
      Accept: 'application/json, text/event-stream',
      ...headers,
    },
  }
  return new Promise((resolve, reject) => {
    const sent = request(options, (response) => {
      const [sessionId] = response.headersDistinct['mcp-session-id'] ?? []
      const { statusCode: status = 0 } = response
      // Resolves only after the whole body has arrived. A connection that breaks off midway
      // rejects, which the relay reports like a server that is not running.
      textOf(response).then((text) => resolve({ status, text, sessionId }), reject)
    })
    sent.on('error', reject)
    sent.end(body)
  })
}
