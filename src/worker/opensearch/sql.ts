// Queries of the cluster's SQL plugin, page by page.

import { isRecord } from '../../shared/is-record'
import { isReadOnlyOsSql } from '../../shared/opensearch/read-policy'
import type { OsSqlResult } from '../../shared/opensearch/records'
import type { OpenSearchConnection, SendOptions } from './connection'
import { jsonAnswer } from './json-answer'
import { isMissingEndpoint, ResponseError } from './response-error'

export interface SqlRequest extends Pick<SendOptions, 'timeoutMs' | 'requestId'> {
  readonly query: string
  readonly fetchSize?: number | undefined // turns on paging
  readonly cursor?: string | undefined // asks for the next page in place of a query
}

export async function runSql(
  connection: OpenSearchConnection,
  { query, fetchSize, cursor, ...options }: SqlRequest,
): Promise<OsSqlResult> {
  const startedAt = performance.now()
  // A later page is asked for by its cursor alone, so the query matters only for the first one.
  if (!cursor) {
    if (!query.trim()) throw new Error('query required')
    if (!isReadOnlyOsSql(query)) connection.assertWritable()
  }
  // A `fetchSize` of 0 becomes undefined, which `JSON.stringify` leaves out: the body is then just
  // `{"query":"..."}`, without paging.
  const body = JSON.stringify(cursor ? { cursor } : { query, fetch_size: fetchSize || undefined })
  const reply = await askPlugin(connection, body, options)
  // The answer may name its parts `schema` and `datarows`, or `columns` and `rows`. Both forms are
  // read alike.
  const columns = listOf(reply.schema ?? reply.columns).filter(isRecord)
  const rows = listOf(reply.datarows ?? reply.rows)
  // An absent or empty cursor means that no page follows, and callers see null for both.
  const next = typeof reply.cursor === 'string' && reply.cursor !== '' ? reply.cursor : null
  // Reached only once a page has arrived. It hands over the cursor just used, undefined on a first
  // page, together with the one that follows.
  connection.turnCursor(cursor, next)
  // Without a `total` in the reply, the rows of this page are counted instead.
  return {
    columns: columns.map(({ name, type }) => ({
      name: String(name ?? ''),
      type: String(type ?? ''),
    })),
    rows: rows.map(listOf),
    total: typeof reply.total === 'number' ? reply.total : rows.length,
    durationMs: performance.now() - startedAt,
    cursor: next,
  }
}

/** The endpoint has another path in older versions, and in Elasticsearch. */
async function askPlugin(
  connection: OpenSearchConnection,
  body: string,
  options: SendOptions,
): Promise<Record<string, unknown>> {
  const ask = async (path: string) => {
    return jsonAnswer(await connection.send({ method: 'POST', path, body }, options))
  }
  try {
    return await ask('/_plugins/_sql')
  } catch (error) {
    // Only an unknown path leads to the second try. A refused login or a faulty query is thrown at
    // once and not sent again.
    if (!isMissingEndpoint(error)) throw error
  }
  try {
    return await ask('/_sql')
  } catch (error) {
    if (!isMissingEndpoint(error)) throw error
    // Status and body stay those of the second answer, so `isMissingEndpoint` still recognises
    // this error. Only the message is replaced.
    throw new ResponseError(error.status, error.body, 'This cluster has no SQL plugin.')
  }
}

/**
 * Also applied to each row, so a row that is no array becomes an empty one.
 */
function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}
