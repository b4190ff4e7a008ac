// How many different values a field has, and which are the most frequent. Each field is counted in a search
// of its own, so that one which cannot be counted does not spoil the others.

import { isRecord } from '../../shared/is-record'
import { minifyJson } from '../../shared/json-text'
import type { OsFieldStats } from '../../shared/opensearch/records'
import type { OpenSearchConnection, SendOptions } from './connection'
import { jsonAnswer } from './json-answer'
import { flattenMappingProps, readProperties, type MappedField } from './mapping'

const MOST_VALUES = 10

/**
 * Whatever is left after the four fields here, the time-out and the request id, goes along with
 * both the mapping read and the search.
 */
export interface FieldStatsRequest extends Pick<SendOptions, 'timeoutMs' | 'requestId'> {
  readonly index: string
  readonly fields: readonly string[]
  readonly queryString?: string | undefined
  readonly query?: string | undefined // JSON; comes before queryString
}

/**
 * Either a path to count or a reason not to. `'path' in plan` tells them apart, so a refusal must
 * never carry a `path`.
 */
type Plan =
  | { readonly field: string; readonly type: string | null; readonly path: string }
  | { readonly field: string; readonly type: string | null; readonly refusal: string }

export async function readFieldStats(
  connection: OpenSearchConnection,
  { index, fields, queryString, query, ...options }: FieldStatsRequest,
): Promise<OsFieldStats[]> {
  const mapped = new Map<string, MappedField>()
  for (const properties of await readProperties(connection, index, options)) {
    flattenMappingProps(properties, mapped)
  }
  const scope = scopeOf(query, queryString)
  const plans = fields.map((field) => planOf(field, mapped.get(field)))
  const paths = plans.flatMap((plan) => ('path' in plan ? [plan.path] : []))
  const answers = await searchEach(connection, paths, { index, scope }, options)
  // Only plans with a path take an answer, so the order of `plans` and `paths` must stay the same.
  // With fields a, b and c, where b is refused, the paths are a and c: b takes nothing and c gets
  // the second answer.
  return plans.map((plan) => ('path' in plan ? statsOf(plan, answers.shift()) : refused(plan)))
}

/** A field that no mapping lists is tried all the same. */
function planOf(field: string, mapped: MappedField | undefined): Plan {
  const type = mapped?.type ?? null
  if (mapped?.isNested) {
    return { field, type, refusal: 'fields of nested objects are not counted here' }
  }
  if (type === 'text') {
    // The sub-field is chosen by its type, whatever its name: `title` with a keyword sub-field
    // `raw` is counted as `title.raw`.
    const keyword = mapped?.multiFields.find((multiField) => multiField.type === 'keyword')
    if (keyword) return { field, type, path: `${field}.${keyword.name}` }
    return { field, type, refusal: 'text field without a keyword sub-field' }
  }
  // Types outside the set are tried, and if the cluster refuses one, its error ends up in that
  // field's result.
  if (type !== null && NOT_AGGREGATABLE.has(type)) {
    return { field, type, refusal: `${type} fields can't be aggregated` }
  }
  return { field, type, path: field }
}

const NOT_AGGREGATABLE = new Set([
  ...['object', 'nested', 'geo_point', 'geo_shape', 'xy_point', 'xy_shape', 'binary'],
  ...['knn_vector', 'flat_object', 'join', 'percolator', 'rank_feature', 'rank_features'],
  ...['completion', 'search_as_you_type', 'match_only_text'],
])

/** Which documents are counted, as JSON on one line; undefined for all. */
function scopeOf(query = '', queryString = ''): string | undefined {
  // A blank text counts as none. Malformed JSON throws here and fails the whole call, not just one
  // field.
  if (query.trim() !== '') {
    if (!isRecord(JSON.parse(query))) throw new Error('query must be a JSON object')
    // The text itself is passed on, because writing out the parsed value again would round
    // integers beyond 2^53. It must have no line breaks, since each line of the search body is a
    // JSON text of its own.
    return minifyJson(query)
  }
  if (queryString.trim() === '') return undefined
  return JSON.stringify({ query_string: { query: queryString } })
}

/** The answers in the order of the paths, each a result or an error. */
async function searchEach(
  connection: OpenSearchConnection,
  paths: readonly string[],
  { index, scope }: { index: string; scope: string | undefined },
  options: SendOptions,
): Promise<unknown[]> {
  if (paths.length === 0) return []
  // A list such as `logs-a, logs-b` becomes an array of two names without the blank.
  const header = JSON.stringify({ index: index.split(',').map((name) => name.trim()) })
  const lines = paths.flatMap((field) => {
    const aggs = {
      card_0: { cardinality: { field } },
      top_0: { terms: { field, size: MOST_VALUES } },
    }
    const query = scope === undefined ? '' : `"query":${scope},`
    // Each path gives two lines, the header and its search, so three paths make six lines. No hits
    // are asked for, only the aggregations.
    return [header, `{"size":0,"track_total_hits":false,${query}"aggs":${JSON.stringify(aggs)}}`]
  })
  // The last line needs its line break too, or the cluster rejects the body.
  const text = lines.map((line) => `${line}\n`).join('')
  const request = { method: 'POST', path: '/_msearch', lines: text }
  const { responses } = jsonAnswer(await connection.send(request, options))
  // A copy, since the caller takes answers off its front. If it is empty, each counted field gets
  // a null cardinality, no values and no error.
  return Array.isArray(responses) ? [...(responses as unknown[])] : []
}

function statsOf({ field, type, path }: Plan & { path: string }, answer: unknown): OsFieldStats {
  const facts = {
    field,
    type,
    isTime: type === 'date' || type === 'date_nanos',
    aggField: path === field ? null : path,
  }
  const { error, aggregations } = isRecord(answer) ? answer : {}
  // One search can fail while the request as a whole succeeds, so the error is looked for in each
  // answer.
  if (error !== undefined) {
    return { ...facts, aggField: path, cardinality: null, topValues: [], error: reasonOf(error) }
  }
  const { card_0: distinct, top_0: top } = isRecord(aggregations) ? aggregations : {}
  const count = isRecord(distinct) ? distinct.value : undefined
  const buckets = isRecord(top) && Array.isArray(top.buckets) ? top.buckets.filter(isRecord) : []
  return {
    ...facts,
    cardinality: typeof count === 'number' ? Math.round(count) : null,
    topValues: buckets.map((bucket) => ({
      // Booleans are counted as 1 and 0, by which no query finds them.
      value: String(type === 'boolean' ? (bucket.key_as_string ?? bucket.key) : bucket.key),
      count: typeof bucket.doc_count === 'number' ? bucket.doc_count : 0,
    })),
    error: null,
  }
}

function refused({ field, type, refusal }: Plan & { refusal: string }): OsFieldStats {
  const nothing = { cardinality: null, topValues: [], isTime: false, aggField: null }
  return { field, type, ...nothing, error: refusal }
}

/**
 * The root cause comes first, as it is usually more precise than the outer reason, which serves
 * when there is no root cause or it gives no reason.
 */
function reasonOf(error: unknown): string {
  if (typeof error === 'string') return error
  const { root_cause: causes, reason } = isRecord(error) ? error : {}
  const [cause] = Array.isArray(causes) ? (causes as unknown[]) : []
  return String((isRecord(cause) && cause.reason) || reason || 'aggregation failed')
}
