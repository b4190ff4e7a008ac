// Sends one request to the cluster and reads all of its answer, within one time-out. What may have reached a node
// is never sent again.

import type { Client } from '@opensearch-project/opensearch'
import type { Readable } from 'node:stream'
import { errorWithCode } from '../../shared/errors/error-code'
import { parseJsonKeepingBigInts, parseJsonReportingBigInts } from '../../shared/json-big-integers'
import { passOverSilentNodes } from './pass-over-silent-nodes'
import { readCappedText } from './read-capped-text'
import { ResponseError } from './response-error'

export interface OsRequest {
  readonly method: string
  readonly path: string // relative to the node's address
  readonly query?: Readonly<Record<string, string>> | undefined
  readonly body?: string | undefined // JSON
  readonly lines?: string | undefined // in place of a body: a JSON text a line
}

export interface OsAnswer {
  readonly status: number
  readonly body: unknown // what the JSON holds, else the text; true or false for HEAD
  readonly text: string
  readonly hadBigInts: boolean // they are texts in `body`
  readonly isJson: boolean
}

export interface ExchangeOptions {
  readonly timeoutMs: number
  readonly maxBytes: number
  readonly signal?: AbortSignal
  readonly opaqueId?: string | undefined // under which the cluster lists its tasks
  readonly asText?: boolean | undefined // `body` is the text, also that of JSON
}

// The client's own time-out ends with the headers, but it also makes the client avoid a node that does not
// answer. So ours waits a little longer.
const CLIENT_FIRST_MS = 100

/**
 * Fails with a `ResponseError` for a status of 400 or more, but not for a HEAD that found nothing. Nodes that don't
 * answer are passed over, and where one can't be reached, the next one is asked.
 */
export async function exchange(
  client: Client,
  request: OsRequest,
  options: ExchangeOptions,
): Promise<OsAnswer> {
  await passOverSilentNodes(client)
  for (let others = client.connectionPool.connections.length - 1; ; others--) {
    try {
      return await exchangeOnce(client, request, options)
    } catch (error) {
      if (others <= 0 || !isUnsent(error)) throw error
    }
  }
}

/** The client keeps only the sentence of what happened to its socket. */
function isUnsent(error: unknown): boolean {
  return (
    error instanceof Error &&
    error.name === 'ConnectionError' &&
    /^(?:connect|getaddrinfo) /.test(error.message)
  )
}

async function exchangeOnce(
  client: Client,
  { method, path, query, body, lines }: OsRequest,
  { timeoutMs, maxBytes, signal, opaqueId, asText = false }: ExchangeOptions,
): Promise<OsAnswer> {
  if (signal?.aborted) throw cancelled()
  const sent = client.transport.request(
    {
      method,
      path: encodeForHttp(path),
      ...(query && { querystring: { ...query } }),
      ...(body !== undefined && { body }),
      ...(lines !== undefined && { bulkBody: lines }),
    },
    {
      asStream: true,
      maxRetries: 0,
      requestTimeout: timeoutMs,
      ...(opaqueId && { headers: { 'x-opaque-id': opaqueId } }),
    },
  )
  let stream: Readable | undefined
  const stop = () => {
    sent.abort()
    stream?.destroy()
  }
  let isTimeUp = false
  const timer = setTimeout(() => {
    isTimeUp = true
    stop()
  }, timeoutMs + CLIENT_FIRST_MS)
  signal?.addEventListener('abort', stop)
  try {
    const answer = await sent
    stream = answer.body as Readable
    const text = await readCappedText(stream, maxBytes)
    const contentType = String(answer.headers?.['content-type'] ?? '')
    const isJson = contentType.includes('json') && text !== ''
    return answerOf(method, answer.statusCode ?? 200, text, { isJson, asText })
  } catch (error) {
    if (signal?.aborted) throw cancelled(error)
    if (isTimeUp || (error instanceof Error && error.name === 'TimeoutError')) {
      const seconds = Math.round(timeoutMs / 1_000)
      const message = `request timed out after ${seconds} s`
      throw errorWithCode('REQUEST_TIMED_OUT', message, { cause: error })
    }
    throw error
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', stop)
  }
}

function cancelled(cause?: unknown): Error {
  return errorWithCode('REQUEST_CANCELLED', 'request cancelled', { cause })
}

function answerOf(
  method: string,
  status: number,
  text: string,
  { isJson, asText }: { isJson: boolean; asText: boolean },
): OsAnswer {
  if (method === 'HEAD') {
    if (status >= 400 && status !== 404) throw new ResponseError(status, false)
    return { status, body: status < 400, text, hadBigInts: false, isJson: false }
  }
  if (status >= 400) throw new ResponseError(status, isJson ? parsedOrText(text) : text)
  if (!isJson || asText) return { status, body: text, text, hadBigInts: false, isJson }
  const { value: body, hadBigInts } = parseJsonReportingBigInts(text)
  return { status, body, text, hadBigInts, isJson }
}

/** A failure keeps its status, whatever came with it. */
function parsedOrText(text: string): unknown {
  try {
    return parseJsonKeepingBigInts(text)
  } catch {
    return text
  }
}

/** An index may bear any letters, a request line only some. */
function encodeForHttp(path: string): string {
  return path.replace(/[^\x21-\x7e]+/g, encodeURIComponent)
}
