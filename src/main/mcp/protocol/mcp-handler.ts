// Answers the messages of MCP clients, whatever tools are behind it: sessions, the list of tools, their calls
// and how these are cancelled. Knows nothing of HTTP but the status of its answers.

import { randomUUID } from 'node:crypto'
import { errorText } from '../../../shared/errors/error-text'
import { isRecord } from '../../../shared/is-record'
import { cleanClientName, UNNAMED_CLIENT } from './clean-client-name'
import { isRequestId, RPC, rpcError, rpcResult, type RpcAnswer } from './json-rpc'
import { negotiateVersion, VERSION_WITH_BATCHES } from './protocol-versions'
import { errorResult, type McpTool, type McpToolResult } from './tool'

/**
 * Beginning a session beyond these 64 drops the one begun first, so clients that come and never
 * return cannot fill the memory. A client whose session was dropped gets 404 on its next request
 * and has to initialize again.
 */
const MAX_SESSIONS = 64
/**
 * Holds where the parts give no maxCallsInFlight. A call above the limit is not queued: it gets a
 * busy result at once.
 */
const MAX_CALLS_IN_FLIGHT = 4
/**
 * Cuts method and tool names that are echoed in error messages, so that an enormous name does not
 * come back whole.
 */
const SHOWN_NAME_LENGTH = 80

export interface McpHandlerParts {
  readonly version: string
  readonly instructions: string // for the client's model
  readonly tools: readonly McpTool[]
  /**
   * May reject: the error is logged and the client gets a general error result instead.
   */
  readonly callTool: (
    name: string,
    args: Record<string, unknown>,
    call: McpCall,
  ) => Promise<McpToolResult>
  readonly log?: (message: string) => void
  readonly maxCallsInFlight?: number
}

export interface McpCall {
  readonly client: string
  /** Aborts when the client cancels the call or goes away, and when the server closes. */
  readonly signal: AbortSignal
  /**
   * Called when the call only waits for the user: it then no longer counts as running,
   * and keeps no other call waiting.
   */
  readonly waitsForUser: () => void
}

/** What matters of the HTTP request: two of its headers, and a signal for the end of its connection. */
export interface McpRequest {
  /**
   * When left out, the request is taken for the version with batches, so an array is accepted as
   * its body.
   */
  readonly protocolVersion?: string | undefined
  readonly sessionId?: string | undefined
  readonly signal: AbortSignal
}

export interface McpAnswer {
  readonly status: number
  readonly body?: RpcAnswer | readonly RpcAnswer[]
  readonly sessionId?: string // of the session that this request began
}

export interface McpHandler {
  /** Takes a body as it was parsed from JSON. Never rejects for what a client sent. */
  readonly handle: (body: unknown, request: McpRequest) => Promise<McpAnswer>
  readonly abortAll: () => void
}

/**
 * Exists from just before callTool starts until its promise settles. The request id alone does not
 * identify a call, since clients choose their ids and two of them may both use 7; the session id
 * tells them apart.
 */
interface RunningCall {
  readonly requestId: string | number
  readonly sessionId: string | undefined
  readonly abort: AbortController
  waitsForUser: boolean
}

/**
 * The sessions and the running calls live in this closure, so the limits and the cancelling work
 * across all requests to one handler, whatever connection they came on.
 */
export function createMcpHandler(parts: McpHandlerParts): McpHandler {
  const { version, instructions, tools, callTool, log, maxCallsInFlight } = parts
  /** The clients' names by the ids of their sessions, the oldest first. */
  const sessions = new Map<string, string>()
  const running = new Set<RunningCall>()

  async function handle(body: unknown, request: McpRequest): Promise<McpAnswer> {
    const { sessionId, protocolVersion = VERSION_WITH_BATCHES } = request
    // Comes before anything in the body is looked at, so even an initialize under a forgotten
    // session id gets 404. A request without a session id passes, and its calls run under the name
    // for unnamed clients.
    if (sessionId !== undefined && !sessions.has(sessionId)) {
      return refused(404, 'Unknown session. Initialize again.')
    }
    if (!Array.isArray(body)) return answerAlone(body, request)
    if (protocolVersion !== VERSION_WITH_BATCHES) {
      return refused(400, 'Batches are not supported in this protocol version.')
    }
    if (body.length === 0) return refused(400, 'Empty batch.')
    const answers: RpcAnswer[] = []
    // One message after the other: a tools/call holds up the messages behind it until it has
    // ended, and the answers keep the order of the requests.
    for (const message of body) {
      const { answer } = await answerMessage(message, request)
      if (answer) answers.push(answer)
    }
    // Errors of single messages leave the status at 200. A batch of nothing but notifications has
    // no answers, hence 202 without a body.
    return answers.length > 0 ? { status: 200, body: answers } : { status: 202 }
  }

  async function answerAlone(message: unknown, request: McpRequest): Promise<McpAnswer> {
    const { answer, sessionId } = await answerMessage(message, request)
    if (!answer) return { status: 202 }
    // Only an error that cannot be tied to a request makes the HTTP status 400. An unknown method
    // with id 1 is an error too, but goes out with 200 because the client can match it by its id.
    const status = 'error' in answer && answer.id === null ? 400 : 200
    return { status, body: answer, ...(sessionId !== undefined && { sessionId }) }
  }

  /** Answers one message. Notifications, and the client's own answers to us, get none. */
  async function answerMessage(
    message: unknown,
    request: McpRequest,
  ): Promise<{ answer?: RpcAnswer; sessionId?: string }> {
    if (!isRecord(message) || message.jsonrpc !== '2.0') return { answer: invalid(null) }
    const { id, method, params } = message
    // Without a method, the message is either the client's answer to us, which is dropped, or
    // broken. `{ jsonrpc: '2.0', id: 5 }` has neither result nor error, so it gets an invalid
    // request error with id 5.
    if (typeof method !== 'string') {
      const isAnswer = 'id' in message && ('result' in message || 'error' in message)
      return isAnswer ? {} : { answer: invalid(isRequestId(id) ? id : null) }
    }
    // Tests for the key and not its value: `id: null` is no notification but a request with an
    // unusable id, which the next check refuses. Notifications of unknown methods are ignored
    // silently.
    if (!('id' in message)) {
      if (method === 'notifications/cancelled') cancelCall(params, request.sessionId)
      return {}
    }
    if (!isRequestId(id)) {
      const words = 'The request id must be a string or a number.'
      return { answer: rpcError(null, RPC.invalidRequest, words) }
    }
    switch (method) {
      case 'initialize': {
        const sessionId = beginSession(params)
        return { answer: rpcResult(id, introduction(params)), sessionId }
      }
      case 'ping':
        return { answer: rpcResult(id, {}) }
      case 'tools/list':
        return { answer: rpcResult(id, { tools }) }
      case 'tools/call':
        return { answer: await answerCall(id, params, request) }
      default: {
        const words = `Method not found: ${method.slice(0, SHOWN_NAME_LENGTH)}`
        return { answer: rpcError(id, RPC.methodNotFound, words) }
      }
    }
  }

  function beginSession(params: unknown): string {
    const clientInfo = isRecord(params) ? params.clientInfo : undefined
    const client = cleanClientName(isRecord(clientInfo) ? clientInfo.name : undefined)
    // A Map iterates in the order of insertion, so its first key is the oldest session, by its
    // beginning and not by its last use. At 64 sessions one goes and one comes, which leaves 64.
    const [oldest] = sessions.keys()
    if (oldest !== undefined && sessions.size >= MAX_SESSIONS) sessions.delete(oldest)
    const sessionId = randomUUID()
    sessions.set(sessionId, client)
    return sessionId
  }

  function introduction(params: unknown) {
    return {
      protocolVersion: negotiateVersion(isRecord(params) ? params.protocolVersion : undefined),
      capabilities: { tools: {} },
      serverInfo: { name: 'ketrel', title: 'Ketrel', version },
      instructions,
    }
  }

  function cancelCall(params: unknown, sessionId: string | undefined): void {
    if (!isRecord(params)) return
    // Compares strictly, so a cancel for "7" does not end call 7. The entry stays in the set until
    // runCall removes it, so an aborted call keeps its place until its tool has really ended.
    for (const call of running) {
      if (call.requestId === params.requestId && call.sessionId === sessionId) call.abort.abort()
    }
  }

  async function answerCall(
    id: string | number,
    params: unknown,
    request: McpRequest,
  ): Promise<RpcAnswer> {
    if (!isRecord(params) || typeof params.name !== 'string') {
      return rpcError(id, RPC.invalidParams, 'tools/call needs a tool name.')
    }
    const { name, arguments: args = {} } = params
    if (!tools.some((tool) => tool.name === name)) {
      const words = `Unknown tool: ${name.slice(0, SHOWN_NAME_LENGTH)}`
      return rpcError(id, RPC.invalidParams, words)
    }
    // From here on problems are tool results with isError and no longer JSON-RPC errors, so that
    // the client's model gets to read them.
    if (!isRecord(args)) return rpcResult(id, errorResult('arguments must be an object.'))
    // Nothing is awaited between this count and the adding in runCall, so two requests cannot both
    // take the last place. With four calls of which one waits for the user, three are at work and
    // a fifth may start.
    const atWork = [...running].filter((call) => !call.waitsForUser).length
    if (atWork >= (maxCallsInFlight ?? MAX_CALLS_IN_FLIGHT)) {
      return rpcResult(id, errorResult('Ketrel is busy, try again.'))
    }
    return rpcResult(id, await runCall(id, { name, args }, request))
  }

  async function runCall(
    requestId: string | number,
    { name, args }: { name: string; args: Record<string, unknown> },
    { sessionId, signal }: McpRequest,
  ): Promise<McpToolResult> {
    const abort = new AbortController()
    const call: RunningCall = { requestId, sessionId, abort, waitsForUser: false }
    // Has to come before callTool, or a cancel could not find the call and the limit would not
    // count it.
    running.add(call)
    try {
      // The await matters: without it a rejection would get past the catch, and the finally would
      // remove the call while it still runs.
      return await callTool(name, args, {
        client: sessions.get(sessionId ?? '') ?? UNNAMED_CLIENT,
        signal: AbortSignal.any([abort.signal, signal]),
        // Is not set back: once a call has waited for the user, it stays out of the count until it
        // ends.
        waitsForUser: () => (call.waitsForUser = true),
      })
    } catch (error) {
      log?.(`tool ${name} failed: ${errorText(error)}`)
      return errorResult('That call failed inside Ketrel.')
    } finally {
      running.delete(call)
    }
  }

  return {
    handle,
    abortAll: () => running.forEach(({ abort }) => abort.abort()),
  }
}

function refused(status: number, message: string): McpAnswer {
  return { status, body: rpcError(null, RPC.invalidRequest, message) }
}

function invalid(id: string | number | null): RpcAnswer {
  return rpcError(id, RPC.invalidRequest, 'Invalid JSON-RPC request.')
}
