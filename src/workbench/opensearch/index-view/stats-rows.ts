// What an index has stored and done, from the cluster's statistics.

import { isRecord } from '../../../shared/is-record'
import { formatBytes } from '../../base/format-bytes'
import type { KeyValue } from './key-values'

const ms = (value: unknown) => `${String(value)} ms`
const bytes = (value: unknown) => (typeof value === 'number' ? formatBytes(value) : undefined)

const FIGURES: readonly [
  name: string,
  group: string,
  member: string,
  write?: (value: unknown) => string | undefined,
][] = [
  ['docs.count', 'docs', 'count'],
  ['docs.deleted', 'docs', 'deleted'],
  ['store.size', 'store', 'size_in_bytes', bytes],
  ['indexing.index_total', 'indexing', 'index_total'],
  ['indexing.index_time', 'indexing', 'index_time_in_millis', ms],
  ['search.query_total', 'search', 'query_total'],
  ['search.query_time', 'search', 'query_time_in_millis', ms],
  ['refresh.total', 'refresh', 'total'],
  ['merges.total', 'merges', 'total'],
  ['segments.count', 'segments', 'count'],
]

/** Returns the figures of the primary shards, then those of all shards. What the cluster does not count has no row. */
export function statsRows(body: unknown): readonly KeyValue[] {
  const index = Object.values(memberOf(body, 'indices'))[0]
  return ['primaries', 'total'].flatMap((scope) =>
    FIGURES.flatMap(([name, group, member, write = String]) => {
      const figure = memberOf(memberOf(index, scope), group)[member]
      const value = figure === undefined || figure === null ? undefined : write(figure)
      return value === undefined ? [] : { key: `${scope}.${name}`, value }
    }),
  )
}

function memberOf(value: unknown, name: string): Record<string, unknown> {
  const member = isRecord(value) ? value[name] : undefined
  return isRecord(member) ? member : {}
}
