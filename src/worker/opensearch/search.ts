// One page of a search: what is sent for the body that the user wrote, and what is read from the answer.

import { isRecord } from '../../shared/is-record'
import type { OsHit, OsSearchResult } from '../../shared/opensearch/records'
import type { OpenSearchConnection, SendOptions } from './connection'
import { encodeIndexPath } from './index-path'
import { jsonAnswer } from './json-answer'
import { ResponseError } from './response-error'

const ENOUGH_FIELDS = 64

export interface SearchRequest extends Pick<SendOptions, 'timeoutMs' | 'requestId'> {
  readonly index: string
  readonly body: string
  readonly size: number
}

export async function search(
  connection: OpenSearchConnection,
  { index, body, size, ...options }: SearchRequest,
): Promise<OsSearchResult> {
  const own = { size, track_total_hits: true }
  const prepared = prepareSearchBody(body, { ...own, seq_no_primary_term: true })
  const startedAt = performance.now()
  const path = `/${encodeIndexPath(index)}/_search`
  const send = (body: string) => connection.send({ method: 'POST', path, body }, options)
  const answer = await send(prepared).catch((error: unknown) => {
    // Old clusters do not know it.
    if (!(error instanceof ResponseError && error.message.includes('seq_no_primary_term'))) {
      throw error
    }
    return send(prepareSearchBody(body, own))
  })
  const reply = jsonAnswer(answer)
  const incomplete = whyIncomplete(reply)
  const { total, hits: found } = isRecord(reply.hits) ? reply.hits : {}
  const hits = Array.isArray(found) ? found.filter(isRecord).map(hitOf) : []
  return {
    ...totalOf(total),
    took: typeof reply.took === 'number' ? reply.took : Math.round(performance.now() - startedAt),
    hits,
    aggregations: reply.aggregations ?? null,
    fields: extractTopLevelFields(hits),
    ...(incomplete && { incomplete }),
  }
}

/**
 * The body as it is written, with our `settings` where it has none of its own. Taken apart and put together again, it
 * would lose digits, and fields named with a number would change places.
 */
export function prepareSearchBody(
  text: string,
  settings: Readonly<Record<string, number | boolean>>,
): string {
  const body = text.trim() === '' ? '{"query":{"match_all":{}}}' : text.trim()
  const names = Object.keys(parseQueryObject(body))
  const own = Object.entries(settings)
    .filter(([name]) => !names.includes(name))
    .map(([name, value]) => `${JSON.stringify(name)}:${value}`)
  if (own.length === 0) return body
  return `{${own.join(',')}${names.length > 0 ? ',' : ''}${body.slice(1)}`
}

/** Fails on everything but a JSON object. */
function parseQueryObject(text: string): Record<string, unknown> {
  let body: unknown
  try {
    body = JSON.parse(text)
  } catch (error) {
    throw new Error(`invalid query DSL JSON: ${(error as Error).message}`, { cause: error })
  }
  if (!isRecord(body)) throw new Error('invalid query DSL JSON: the body must be an object')
  return body
}

/** The cluster also answers with status 200 when only some of its shards have searched. */
function whyIncomplete({ _shards, timed_out: isTimedOut }: Record<string, unknown>) {
  const { total, failed, failures } = isRecord(_shards) ? _shards : {}
  if (typeof failed === 'number' && failed > 0) {
    const [failure] = Array.isArray(failures) ? (failures as unknown[]) : []
    const reason = isRecord(failure) && isRecord(failure.reason) ? failure.reason.reason : undefined
    return `${failed} of ${String(total)} shards failed: ${String(reason ?? 'no reason given')}`
  }
  return isTimedOut === true ? 'The time that the search allows itself was up.' : undefined
}

/** Absent with `track_total_hits` false, and a plain number from old clusters. */
function totalOf(total: unknown): Pick<OsSearchResult, 'total' | 'totalRelation'> {
  if (typeof total === 'number') return { total, totalRelation: 'eq' }
  const { value, relation } = isRecord(total) ? total : {}
  return {
    total: typeof value === 'number' ? value : 0,
    totalRelation: relation === 'gte' ? 'gte' : 'eq',
  }
}

function hitOf({ _index, _id, _score, _source, sort, ...place }: Record<string, unknown>): OsHit {
  const { _routing: routing, _seq_no: seqNo, _primary_term: primaryTerm } = place
  return {
    index: String(_index ?? ''),
    id: String(_id ?? ''),
    score: typeof _score === 'number' ? _score : null,
    source: _source,
    ...(Array.isArray(sort) && { sort }),
    ...(typeof routing === 'string' && { routing }),
    ...(typeof seqNo === 'number' && typeof primaryTerm === 'number' && { seqNo, primaryTerm }),
  }
}

function extractTopLevelFields(hits: readonly OsHit[]): string[] {
  const fields = new Set<string>()
  for (const { source } of hits) {
    if (isRecord(source)) for (const name of Object.keys(source)) fields.add(name)
    if (fields.size > ENOUGH_FIELDS) break
  }
  return [...fields].sort()
}
