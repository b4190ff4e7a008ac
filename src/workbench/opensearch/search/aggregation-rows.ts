// The aggregations of a search as rows of a table: one for each bucket and each figure, those within a bucket
// below it.

import { isRecord } from '../../../shared/is-record'

/**
 * A bucket has a key and usually a count; a lone figure has a null key. Null means that there is
 * nothing to show, which differs from a count of 0.
 */
export interface AggregationRow {
  readonly path: string // the names that lead to it, with the keys of the buckets
  readonly key: string | null
  readonly docCount: number | null
  /**
   * For a bucket, the figures directly inside it, joined as in 'took: 1.5 · price: 3'.
   */
  readonly value: string | null
  readonly depth: number
}

/** Returns what is shown for a value of the aggregation with this name. */
export type ShownFigure = (name: string, value: unknown, text: string) => string

type Aggregation = Readonly<Record<string, unknown>>

/**
 * Goes depth first: rowsOfBucket and rowsOfFigure call back here with a longer path and a depth
 * one higher, so each row comes right before those inside it. Input that is not a record, such as
 * null, gives no rows.
 */
export function flattenAggregations(
  aggregations: unknown,
  shown: ShownFigure = (_name, _value, text) => text,
  parent = '',
  depth = 0,
): readonly AggregationRow[] {
  return recordsIn(aggregations).flatMap(([name, aggregation]) => {
    const path = parent === '' ? name : `${parent} › ${name}`
    const buckets = bucketsOf(aggregation)
    // An empty list is truthy, so an aggregation with no buckets yields no rows instead of being
    // read as a figure.
    return buckets
      ? buckets.flatMap((bucket) => rowsOfBucket(bucket, { name, path, depth, shown }))
      : rowsOfFigure(aggregation, { name, path, depth, shown })
  })
}

interface Place extends Pick<AggregationRow, 'path' | 'depth'> {
  readonly name: string
  readonly shown: ShownFigure
}

/**
 * Passes the bare value on next to its text, or the whole metric where there is no single value,
 * as with percentiles.
 */
function shownMetric(name: string, metric: Aggregation, shown: ShownFigure): string | null {
  const text = metricText(metric)
  return text === null ? null : shown(name, metric.value ?? metric, text)
}

/** What the cluster has computed, as text; null for what only leads to other aggregations. */
export function metricText(metric: Aggregation): string | null {
  // The formatted text wins over the number: { value: 1, value_as_string: '2023' } gives 2023.
  if (typeof metric.value_as_string === 'string') return metric.value_as_string
  if (Object.hasOwn(metric, 'value')) return metric.value === null ? null : textOf(metric.value)
  if (isRecord(metric.values)) return figures(Object.entries(metric.values))
  // Percentiles may also come as a list of key and value pairs, which ends up in the same form as
  // the keyed record above.
  if (Array.isArray(metric.values)) {
    return figures(metric.values.filter(isRecord).map(({ key, value }) => [textOf(key), value]))
  }
  // Follows the order of STATS, not that of the answer, and leaves out members not named there.
  const stats = STATS.filter((name) => Object.hasOwn(metric, name))
  return stats.length === 0 ? null : figures(stats.map((name) => [name, metric[name]]))
}

function rowsOfFigure(aggregation: Aggregation, place: Place): AggregationRow[] {
  const { name, path, depth, shown } = place
  const value = shownMetric(name, aggregation, shown)
  // A filter has a count but no value and still gets a row. A wrapper with neither gets none,
  // though what it holds is still listed.
  const isOwnRow = value !== null || Object.hasOwn(aggregation, 'doc_count')
  const own = { path, key: null, docCount: countOf(aggregation), value, depth }
  // Once a value was read, the other members are parts of it and not aggregations. Otherwise meta
  // is dropped, since it is a record and would be walked like one.
  const inner = value === null ? without(aggregation, ['doc_count', 'meta']) : {}
  return [...(isOwnRow ? [own] : []), ...flattenAggregations(inner, shown, path, depth + 1)]
}

/**
 * Puts simple figures on the bucket's own row and everything else below it. For key 200 with took
 * 1.5 and a days aggregation, the row reads 'took: 1.5' and days follows under 'status [200]'.
 */
function rowsOfBucket(bucket: Aggregation, place: Place): AggregationRow[] {
  const { path, depth, shown } = place
  const text = keyOf(bucket)
  // The path of the inner rows is built from this shown key, so masking reaches them as well.
  const key = text === null ? null : shown(place.name, bucket.key, text)
  const figures: string[] = []
  const inner: [string, Aggregation][] = []
  // The key of a composite bucket is itself a record, so it has to be taken out before the members
  // are read as aggregations.
  for (const [name, member] of recordsIn(without(bucket, OF_BUCKET))) {
    const text = bucketsOf(member) ? null : shownMetric(name, member, shown)
    if (text === null) inner.push([name, member])
    else figures.push(`${name}: ${text}`)
  }
  const value = figures.length > 0 ? figures.join(' · ') : null
  return [
    { path, key, docCount: countOf(bucket), value, depth },
    ...flattenAggregations(Object.fromEntries(inner), shown, `${path} [${key}]`, depth + 1),
  ]
}

/** Some aggregations name their buckets instead of listing them. */
function bucketsOf({ buckets }: Aggregation): Aggregation[] | undefined {
  if (Array.isArray(buckets)) return buckets.filter(isRecord)
  if (!isRecord(buckets)) return undefined
  // The name becomes the key, so keyOf can treat named and listed buckets alike.
  return recordsIn(buckets).map(([key, bucket]) => ({ key, ...bucket }))
}

/**
 * Prefers the formatted key, so 1700000000000 appears as 2023-11-14 if the cluster sent that
 * along.
 */
function keyOf(bucket: Aggregation): string | null {
  if (typeof bucket.key_as_string === 'string') return bucket.key_as_string
  return bucket.key === undefined ? null : textOf(bucket.key)
}

function countOf({ doc_count: count }: Aggregation): number | null {
  return typeof count === 'number' ? count : null
}

function figures(named: readonly (readonly [string, unknown])[]): string {
  return named.map(([name, value]) => `${name}: ${textOf(value)}`).join(', ')
}

/**
 * Null counts as an object here and becomes 'null'; a composite key becomes JSON instead of
 * '[object Object]'.
 */
function textOf(value: unknown): string {
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}

function recordsIn(value: unknown): [string, Aggregation][] {
  const members = isRecord(value) ? Object.entries(value) : []
  return members.flatMap(([name, member]) => (isRecord(member) ? [[name, member]] : []))
}

function without(record: Aggregation, names: readonly string[]): Aggregation {
  return Object.fromEntries(Object.entries(record).filter(([name]) => !names.includes(name)))
}

const STATS = ['count', 'min', 'max', 'avg', 'sum']
const OF_BUCKET = 'key key_as_string doc_count from to from_as_string to_as_string'.split(' ')
