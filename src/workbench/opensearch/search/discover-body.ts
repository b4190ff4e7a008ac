// The search that a line of query_string text, a sort and a time range stand for.

import type { OsSearchTabState } from '../../store/opensearch/os-tab-state'

export const TIME_RANGES = [
  { value: 'now-15m', label: 'Last 15 minutes' },
  { value: 'now-1h', label: 'Last hour' },
  { value: 'now-24h', label: 'Last 24 hours' },
  { value: 'now-7d', label: 'Last 7 days' },
  { value: 'now-30d', label: 'Last 30 days' },
  { value: 'now-1y', label: 'Last year' },
] as const

export interface DiscoverSearch extends Pick<OsSearchTabState, 'size' | 'sort' | 'timeRange'> {
  readonly queryString: string
  readonly timeField: string | undefined
}

export function buildDiscoverBody(search: DiscoverSearch) {
  const { size, sort } = search
  const clauses = clausesOf(search)
  const [only = { match_all: {} }] = clauses
  return {
    size,
    track_total_hits: true,
    query: clauses.length > 1 ? { bool: { filter: clauses } } : only,
    sort: [
      sort ? { [sort.field]: { order: sort.dir } } : { _score: { order: 'desc' } },
      { _doc: { order: 'asc' } },
    ],
  }
}

function clausesOf({ queryString, timeField, timeRange }: DiscoverSearch): object[] {
  const query = queryString.trim()
  return [
    ...(query === '' ? [] : [{ query_string: { query } }]),
    ...(timeField !== undefined && timeRange !== null
      ? [{ range: { [timeField]: { gte: timeRange, lte: 'now' } } }]
      : []),
  ]
}
