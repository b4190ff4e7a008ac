// What the page sends for OpenSearch, turned into the fields of a worker request, unless the connection is
// read-only and the request is no read.

import {
  isOsReadRequest,
  isReadOnlyOsSql,
  OS_HTTP_METHODS,
  OS_READ_ONLY_MESSAGE,
} from '../../shared/opensearch/read-policy'
import { obj, optText, requiredText } from './sent-fields'

/**
 * A longer wish is cut to this bound by optTimeout, not refused.
 */
const LONGEST_TIMEOUT_MS = 3_600_000
const LONGEST_ID = 128
const MOST_HITS = 10_000

export function assertOsWritable(readOnly: boolean): void {
  if (readOnly) throw new Error(OS_READ_ONLY_MESSAGE)
}

/**
 * Sizes go through optHits: 25 stays 25, 50000 becomes 10000, and a missing, zero or fractional
 * size falls back to 100.
 */
export function parseOsSearchArgs(raw: unknown) {
  const { index, body, size, timeoutMs, requestId } = obj(raw)
  // An empty index is refused like a missing one, since both are falsy here.
  if (!optText(index)) throw new Error('index must be a string')
  return {
    index: index as string,
    body: requiredText(body, 'body must be a string'),
    size: optHits(size) ?? 100,
    timeoutMs: optTimeout(timeoutMs),
    requestId: optId(requestId),
  }
}

/** A request with a cursor needs no check: it asks for the next page of a query that was checked when it began. */
export function parseOsSqlArgs(raw: unknown, readOnly: boolean) {
  // A bare string counts as the query itself, so it has no cursor and always goes through the
  // read-only check.
  const fields = typeof raw === 'string' ? { query: raw } : obj(raw)
  const { fetchSize, timeoutMs, requestId } = fields
  const cursor = optText(fields.cursor)
  // A query sent along with a cursor is blanked, because the check below is skipped then and the
  // text would otherwise reach the worker unjudged.
  const query = cursor ? '' : (optText(fields.query) ?? '')
  if (!cursor) {
    if (!query.trim()) throw new Error('query required')
    assertOsWritable(readOnly && !isReadOnlyOsSql(query))
  }
  return {
    query,
    cursor,
    fetchSize: optHits(fetchSize),
    timeoutMs: optTimeout(timeoutMs),
    requestId: optId(requestId),
  }
}

export function parseOsRequestArgs(raw: unknown, readOnly: boolean) {
  const { method: sentMethod, path: sentPath, body, asText, timeoutMs, requestId } = obj(raw)
  const upper = typeof sentMethod === 'string' ? sentMethod.toUpperCase() : ''
  // The method that goes on is the entry of the list, so 'get' is sent as 'GET'.
  const method = OS_HTTP_METHODS.find((known) => known === upper)
  if (!method) throw new Error(`unsupported method: ${String(sentMethod)}`)
  const path = typeof sentPath === 'string' ? sentPath.trim() : ''
  if (!path) throw new Error('path required')
  if (/^[a-z]+:\/\//i.test(path)) throw new Error('path must be relative to the cluster')
  const text = typeof body === 'string' && body.trim() ? body : undefined
  // The check gets the trimmed path and the same body that are returned below, so what is judged
  // is what is sent.
  assertOsWritable(readOnly && !isOsReadRequest(method, path, text))
  return {
    method,
    path,
    body: text,
    ...(asText === true && { asText }),
    timeoutMs: optTimeout(timeoutMs),
    requestId: optId(requestId),
  }
}

export function optTimeout(value: unknown): number | undefined {
  if (typeof value !== 'number' || !Number.isFinite(value) || value <= 0) return undefined
  // Rounding can give 0, as for 0.2, so the lower bound lifts it to 1.
  return Math.min(Math.max(Math.round(value), 1), LONGEST_TIMEOUT_MS)
}

export function optId(value: unknown): string | undefined {
  const id = optText(value)
  // An id of more than 128 characters is dropped, not shortened, and the request goes on without
  // one.
  return id && id.length <= LONGEST_ID ? id : undefined
}

function optHits(value: unknown): number | undefined {
  return Number.isInteger(value) && (value as number) > 0
    ? Math.min(value as number, MOST_HITS)
    : undefined
}
