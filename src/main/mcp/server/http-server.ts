// The door for MCP clients: HTTP on the loopback interface, for whoever knows a token. Web pages can reach that
// interface too, so whatever comes from a page or under another name is refused first.

import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { errorText } from '../../../shared/errors/error-text'
import { RPC, rpcError } from '../protocol/json-rpc'
import type { McpAnswer, McpHandler } from '../protocol/mcp-handler'
import { isSupportedVersion } from '../protocol/protocol-versions'

const MAX_BODY_BYTES = 1_000_000
const HEADERS_WITHIN_MS = 10_000
const REQUEST_WITHIN_MS = 30_000 // for the request to arrive; the answer may take longer
const MAX_HEADERS = 50

export interface McpHttpServerParts {
  /** Returns what answers the holder of a token, or undefined for a wrong one. Called for every request. */
  readonly handlerFor: (token: string) => McpHandler | undefined
  readonly log?: (message: string) => void
}

export interface McpHttpServer {
  /** Port 0 lets the system choose. Rejects with the system's error. */
  readonly listen: (port: number) => Promise<number>
  /** Also aborts every running call, since its client is cut off. */
  readonly close: () => Promise<void>
}

interface Refusal extends McpAnswer {
  readonly headers?: Record<string, string>
}

export function createMcpHttpServer({ handlerFor, log }: McpHttpServerParts): McpHttpServer {
  const server = createServer(
    { headersTimeout: HEADERS_WITHIN_MS, requestTimeout: REQUEST_WITHIN_MS },
    (request, response) => {
      serve(request, response).catch((error: unknown) => {
        log?.(`request failed: ${errorText(error)}`)
        if (response.headersSent) return response.destroy()
        send(response, { status: 500, body: rpcError(null, RPC.internal, 'Internal error.') })
      })
    },
  )
  server.maxHeadersCount = MAX_HEADERS

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const refusal = refusalOf(request, portOf(server))
    if (refusal) return send(response, refusal)
    const token = bearerToken(request)
    const handler = token === undefined ? undefined : handlerFor(token)
    if (!handler) return send(response, WRONG_TOKEN)
    const unreadable = formatRefusalOf(request)
    if (unreadable) return send(response, unreadable)

    const text = await readBody(request)
    if (typeof text !== 'string') return send(response, text)
    let body: unknown
    try {
      body = JSON.parse(text)
    } catch {
      return send(response, { status: 400, body: rpcError(null, RPC.parse, 'Parse error.') })
    }
    const clientGone = new AbortController()
    response.on('close', () => {
      if (!response.writableFinished) clientGone.abort()
    })
    const answer = await handler.handle(body, {
      protocolVersion: header(request, 'mcp-protocol-version'),
      sessionId: header(request, 'mcp-session-id'),
      signal: clientGone.signal,
    })
    send(response, answer)
  }

  return {
    listen: (port) =>
      new Promise((resolve, reject) => {
        server.once('error', reject)
        server.listen(port, '127.0.0.1', () => {
          server.off('error', reject)
          resolve(portOf(server)!)
        })
      }),
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve()) // at once when it does not listen
        server.closeAllConnections()
      }),
  }
}

function portOf(server: Server): number | undefined {
  return (server.address() as AddressInfo | null)?.port
}

/** Returns why a request is refused whatever its token, or undefined when it is not. */
function refusalOf(request: IncomingMessage, port: number | undefined): Refusal | undefined {
  if (request.url?.replace(/\?.*/s, '') !== '/mcp') return { status: 404 }
  const host = header(request, 'host')?.toLowerCase()
  if (host !== `127.0.0.1:${port}` && host !== `localhost:${port}`) {
    return refused(403, 'Forbidden host.')
  }
  if (header(request, 'origin') !== undefined) return refused(403, 'Forbidden origin.')
  return undefined
}

const WRONG_TOKEN: Refusal = {
  ...refused(401, 'Missing or wrong token.'),
  headers: { 'WWW-Authenticate': 'Bearer realm="ketrel"' },
}

function formatRefusalOf(request: IncomingMessage): Refusal | undefined {
  if (request.method !== 'POST') return { status: 405, headers: { Allow: 'POST' } }
  const contentType = header(request, 'content-type')?.split(';')[0]?.trim().toLowerCase()
  if (contentType !== 'application/json') return refused(415, 'Send application/json.')
  const version = header(request, 'mcp-protocol-version')
  if (version !== undefined && !isSupportedVersion(version)) {
    return refused(400, 'Unsupported MCP-Protocol-Version.')
  }
  return undefined
}

/** Reads the body. When it is too large, the rest is skipped, or the client would never get to read the answer. */
function readBody(request: IncomingMessage): Promise<string | Refusal> {
  const tooLarge = refused(413, 'Body too large.')
  if (Number(header(request, 'content-length')) > MAX_BODY_BYTES) return Promise.resolve(tooLarge)
  return new Promise((resolve) => {
    const chunks: Buffer[] = []
    let bytes = 0
    request.on('data', (chunk: Buffer) => {
      bytes += chunk.length
      if (bytes <= MAX_BODY_BYTES) chunks.push(chunk)
      else resolve(tooLarge)
    })
    request.on('end', () => resolve(Buffer.concat(chunks).toString('utf8')))
    request.on('error', () => resolve(refused(400, 'Bad request.')))
  })
}

function bearerToken(request: IncomingMessage): string | undefined {
  return /^bearer[ \t]+(\S+)$/i.exec(header(request, 'authorization')?.trim() ?? '')?.[1]
}

/** The first value of a repeated header. */
function header(request: IncomingMessage, name: string): string | undefined {
  return request.headersDistinct[name]?.[0]
}

function refused(status: number, message: string): Refusal {
  return { status, body: rpcError(null, RPC.invalidRequest, message) }
}

function send(response: ServerResponse, { status, body, sessionId, headers }: Refusal): void {
  const text = body === undefined ? '' : JSON.stringify(body)
  response.writeHead(status, {
    ...(text && { 'Content-Type': 'application/json; charset=utf-8' }),
    'Content-Length': Buffer.byteLength(text),
    'Cache-Control': 'no-store',
    'X-Content-Type-Options': 'nosniff',
    ...(sessionId !== undefined && { 'Mcp-Session-Id': sessionId }),
    ...headers,
  })
  response.end(text)
}
