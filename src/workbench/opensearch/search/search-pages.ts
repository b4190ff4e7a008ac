// How does one get from a page of hits to the next? By counting from the first hit, as far as the cluster
// goes along; from there on by naming the last hit that was seen.

import type { OsHit, OsSearchResult } from '../../../shared/opensearch/records'
import { isRecord } from '../../../shared/is-record'
import type { PageCursor } from '../../store/opensearch/os-tab-state'
import { totalLabel } from '../display-texts'
import { jsonMembers, jsonOfMembers } from '../documents/json-members'

const MAX_RESULT_WINDOW = 10_000 // the default limit of an index for offset and page size together

export interface ShownPage {
  readonly result: OsSearchResult
  readonly baseBody: string // of the first page
  readonly page: number // from 0
  readonly pageSize: number
  readonly cursor: PageCursor // where it began
}

/** What a search body says about paging. A blank one searches everything. */
interface BodyPages {
  readonly from: number
  readonly size: number | undefined
  readonly startsAfterHit: boolean
  readonly endsWithDoc: boolean // its last sort is the order within a shard
}

export function nextPageCursor(shown: ShownPage): PageCursor | null {
  const { result, baseBody, page, pageSize } = shown
  const { hits } = result
  if (hits.length < pageSize || hits.length === 0 || isAllShown(shown)) return null
  const { from: start, startsAfterHit, endsWithDoc } = pagesOf(baseBody)
  const from = start + (page + 1) * pageSize
  const place = hits.at(-1)!.sort ?? []
  const tied = endsWithDoc ? tiedHits(shown, place) : []
  if (!startsAfterHit && from + pageSize <= MAX_RESULT_WINDOW) return { from, tied }
  if (place.length === 0) return null
  // The last sort value is the number of a document within its shard, so hits of other shards may share it, and some
  // of them come only now. So the page begins one document earlier, and leaves out what was shown.
  return endsWithDoc
    ? { searchAfter: [...place.slice(0, -1), Number(place.at(-1)) - 1], tied }
    : { searchAfter: place }
}

/** Returns the body for a later page. Numbers of any length stay as they were written. */
export function pageBody(
  baseBody: string,
  { from = 0, searchAfter, tied = [] }: PageCursor,
  pageSize: number,
): string {
  const members = new Map(baseBody.trim() === '' ? [] : jsonMembers(baseBody))
  members.delete('from')
  members.delete('search_after')
  if (searchAfter) {
    members.set('search_after', `[${searchAfter.map(jsonOfPlace).join(',')}]`)
    if (tied.length > 0) members.set('size', String(pageSize + tied.length))
  } else if (from > 0) members.set('from', String(from))
  return jsonOfMembers(members)
}

/**
 * Writes a sort value as JSON. Integers beyond 2^53 arrive as texts, but are sent as numbers: the cluster would read
 * the quoted number of a nanosecond date as a written date.
 */
function jsonOfPlace(value: unknown): string {
  return isLongInteger(value) ? value : JSON.stringify(value)
}

function isLongInteger(value: unknown): value is string {
  if (typeof value !== 'string' || !/^-?[1-9]\d{15,19}$/.test(value)) return false
  return !Number.isSafeInteger(Number(value)) && BigInt.asIntN(64, BigInt(value)) === BigInt(value)
}

/** Returns the hits that earlier pages have not shown. */
export function newHits(
  hits: readonly OsHit[],
  { searchAfter, tied = [] }: PageCursor,
  pageSize: number,
): OsHit[] {
  if (!searchAfter) return [...hits]
  return hits.filter((hit) => !tied.includes(keyOfHit(hit))).slice(0, pageSize)
}

export function bodySize(baseBody: string): number | undefined {
  return pagesOf(baseBody).size
}

/** The number of hits before the page. */
export function pageStart({ baseBody, page, pageSize }: Omit<ShownPage, 'result'>): number {
  return pagesOf(baseBody).from + page * pageSize
}

export function rangeText(shown: ShownPage): string {
  const { result } = shown
  const count = result.hits.length
  const start = pageStart(shown)
  const first = (start + 1).toLocaleString()
  const range = count === 0 ? '0' : `${first}–${(start + count).toLocaleString()}`
  // A search may ask the cluster not to count.
  if (!isTotalKnown(shown)) return `${range} · total not counted`
  return `${range} of ${totalLabel(result)} ${result.total === 1 ? 'hit' : 'hits'}`
}

/** Why there is no next page. */
export function lastPageText(shown: ShownPage): string {
  const isFull = shown.result.hits.length >= shown.pageSize
  return isFull && !isAllShown(shown) ? 'Add a sort to page past 10,000 hits' : 'Last page'
}

/** Returns the query of a search body; undefined when it has none, or is no JSON object. */
export function queryOfBody(body: string): string | undefined {
  try {
    const query = jsonMembers(body).get('query')
    return query === undefined || /^(?:null|false|0|"")$/.test(query) ? undefined : query
  } catch {
    return undefined
  }
}

function isAllShown(shown: ShownPage): boolean {
  const { result } = shown
  const isExact = result.totalRelation === 'eq' && isTotalKnown(shown)
  return isExact && pageStart(shown) + result.hits.length >= result.total
}

function isTotalKnown(shown: ShownPage): boolean {
  const { total, hits } = shown.result
  return hits.length === 0 ? total > 0 || shown.page === 0 : total >= pageStart(shown) + hits.length
}

function tiedHits({ result, cursor }: ShownPage, place: readonly unknown[]): readonly string[] {
  const key = JSON.stringify(place)
  const tied = result.hits.filter(({ sort }) => JSON.stringify(sort) === key)
  // Hits of many shards may share one place and fill whole pages.
  const before = tied.length === result.hits.length ? (cursor.tied ?? []) : []
  return [...before, ...tied.map(keyOfHit)]
}

/** Tells a hit from all others, wherever it is listed. */
export function keyOfHit({ index, id, routing }: OsHit): string {
  return JSON.stringify([index, id, routing])
}

function pagesOf(baseBody: string): BodyPages {
  const { from, size, search_after: after, sort } = parsedBody(baseBody)
  const sorts: unknown[] = Array.isArray(sort) ? sort : [sort]
  return {
    from: typeof from === 'number' && from > 0 ? from : 0,
    size: typeof size === 'number' && size > 0 ? size : undefined,
    startsAfterHit: after !== undefined,
    endsWithDoc: isDocOrder(sorts.at(-1)),
  }
}

function isDocOrder(sort: unknown): boolean {
  if (sort === '_doc') return true
  const order = isRecord(sort) && Object.hasOwn(sort, '_doc') ? sort._doc : undefined
  return order === 'asc' || (isRecord(order) && (order.order ?? 'asc') === 'asc')
}

function parsedBody(body: string): Record<string, unknown> {
  try {
    const parsed: unknown = JSON.parse(body)
    return isRecord(parsed) ? parsed : {}
  } catch {
    return {}
  }
}
