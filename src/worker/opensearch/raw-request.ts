// A REST request as the user or a screen wrote it. Whatever the cluster answers is a result, errors included.

import { isOsReadRequest } from '../../shared/opensearch/read-policy'
import type { OsRawResponse } from '../../shared/opensearch/records'
import { packText } from '../../shared/results/packed-text'
import type { OpenSearchConnection, SendOptions } from './connection'
import type { OsRequest } from './exchange'
import { losesDecimals } from './loses-decimals'
import { ResponseError } from './response-error'

/**
 * Counted in the string's characters, not in bytes. The check is strict, so a text of exactly
 * 100,000 still goes whole.
 */
const LONGEST_WHOLE = 100_000

export interface RawRequest extends Pick<SendOptions, 'timeoutMs' | 'requestId' | 'asText'> {
  readonly method: string
  readonly path: string // with its query string
  readonly body?: string | undefined
}

export async function sendRawRequest(
  connection: OpenSearchConnection,
  { method, path, body, ...options }: RawRequest,
): Promise<OsRawResponse> {
  const trimmed = path.trim()
  // `_cat/indices` becomes `/_cat/indices`. The read check and the request both work from this
  // form.
  const wanted = trimmed.startsWith('/') ? trimmed : `/${trimmed}`
  // A body of blanks alone counts as none. Any other keeps its outer blanks, since only the test
  // trims.
  const text = body?.trim() ? body : undefined
  if (!isOsReadRequest(method, wanted, text)) connection.assertWritable()
  // Only the first question mark parts path from query. `/a?q=x?y` is split in three, and the join
  // puts `q=x?y` together again.
  const [pathname = '', ...parameters] = wanted.split('?')
  const request: OsRequest = {
    method: method.toUpperCase(),
    path: pathname,
    query: Object.fromEntries(new URLSearchParams(parameters.join('?'))),
    ...(text !== undefined && bodyOf(pathname, text)),
  }
  const startedAt = performance.now()
  const durationMs = () => performance.now() - startedAt
  try {
    const answer = await connection.send(request, options)
    const { status, body } = answer
    if (options.asText) {
      const isLong = typeof body === 'string' && body.length > LONGEST_WHOLE
      // A long text travels packed in `rows`, and `body` is then left empty.
      const sent = isLong ? { body: '', rows: packText(body) } : { body }
      return { status, ...sent, isJson: answer.isJson, durationMs: durationMs() }
    }
    // The parsed body can differ from what the cluster wrote where numbers lose digits, so the
    // text goes along in just these cases.
    const isChanged = answer.hadBigInts || (answer.isJson && losesDecimals(answer.text))
    return {
      status,
      body,
      ...(isChanged && { rawBody: answer.text }),
      durationMs: durationMs(),
    }
  } catch (error) {
    // Only an answer with an error status becomes a result. Other failures reach the caller as
    // errors.
    if (!(error instanceof ResponseError)) throw error
    return { status: error.status, body: error.body, durationMs: durationMs() }
  }
}

/** JSON is sent letter for letter, so that its numbers keep their digits. */
function bodyOf(pathname: string, text: string): Pick<OsRequest, 'body' | 'lines'> {
  // These endpoints take one JSON document a line, which `JSON.parse` would refuse as a whole, and
  // they want a line break after the last one.
  if (/\/(_bulk|_msearch|_msearch\/template)\/?$/.test(pathname)) {
    return { lines: text.endsWith('\n') ? text : `${text}\n` }
  }
  try {
    // Parsed only to find mistakes before sending. The parsed value is dropped.
    JSON.parse(text)
  } catch (error) {
    throw new Error(`invalid JSON body: ${(error as Error).message}`, { cause: error })
  }
  return { body: text }
}
