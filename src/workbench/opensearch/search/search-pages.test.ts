import { expect, test } from 'vitest'
import type { OsHit, OsSearchResult } from '../../../shared/opensearch/records'
import type { PageCursor } from '../../store/opensearch/os-tab-state'
import {
  lastPageText,
  newHits,
  nextPageCursor,
  pageBody,
  queryOfBody,
  rangeText,
  type ShownPage,
} from './search-pages'

/**
 * The score is the same for all hits here and _doc repeats in each shard, so this order leaves
 * ties between shards.
 */
const BY_SCORE = '{"sort":[{"_score":{"order":"desc"}},{"_doc":{"order":"asc"}}]}'

/** Answers as a cluster does: each shard numbers its documents itself, and equal ones come in shard order. */
function cluster(shards: number, docsPerShard: number) {
  const hits = Array.from({ length: docsPerShard * shards }, (_, n): OsHit => {
    // With 7 shards, n from 0 to 6 is document 0 of each shard, and n = 7 is document 1 of shard
    // 0, with the id "0-1".
    const doc = Math.floor(n / shards)
    return { index: 'logs', id: `${n % shards}-${doc}`, score: 1, source: {}, sort: [1, doc] }
  })
  return (body: string, pageSize: number): OsSearchResult => {
    const { from = 0, size = pageSize, search_after: after } = JSON.parse(body)
    // The default limit of the real thing: from and size together may not reach past 10,000, so
    // later pages need search_after.
    if (from + size > 10_000) throw new Error('Result window is too large')
    // Strictly greater, as search_after works: hits tied with the cursor are skipped too, also
    // those not yet seen. The scores are equal, so comparing the document numbers is enough.
    const rest = after ? hits.filter(({ sort }) => (sort![1] as number) > after[1]) : hits
    return {
      total: hits.length,
      totalRelation: 'eq',
      took: 1,
      aggregations: null,
      fields: [],
      hits: rest.slice(from, from + size),
    }
  }
}

test.each([
  [7, 50],
  [90, 20], // one place in the order fills pages
])('pages through every hit of %i shards once, %i at a time', (shards, pageSize) => {
  // Rounds up to whole shards: 7 × 1,500 = 10,500 hits and 90 × 117 = 10,530, both past the
  // window. With 90 shards, 90 hits share a place, which is four and a half pages of 20.
  const search = cluster(shards, Math.ceil(10_500 / shards))
  const seen: string[] = []
  let cursor: PageCursor | null = {}
  for (let page = 0; cursor; page++) {
    // The first page sends the body as it is, just as runSearch does.
    const body = page === 0 ? BY_SCORE : pageBody(BY_SCORE, cursor, pageSize)
    const answer = search(body, pageSize)
    const result = { ...answer, hits: newHits(answer.hits, cursor, pageSize) }
    seen.push(...result.hits.map(({ id }) => id))
    cursor = nextPageCursor({ result, baseBody: BY_SCORE, page, pageSize, cursor })
  }
  // A repeated hit would make the set smaller than the list; the length below then shows that none
  // is missing.
  expect(new Set(seen).size).toBe(seen.length)
  expect(seen).toHaveLength(Math.ceil(10_500 / shards) * shards)
})

/**
 * Makes a page with the given number of hits. By default the total is 0, so 50 hits with that
 * total are the case of a total that was not counted.
 */
function shown(count: number, of: Partial<ShownPage> & Partial<OsSearchResult> = {}): ShownPage {
  const { total = 0, totalRelation = 'eq', ...page } = of
  const hits = Array.from({ length: count }, (_, n) => ({ id: `${n}` }) as OsHit)
  const result = { total, totalRelation, took: 1, aggregations: null, fields: [], hits }
  return { result, baseBody: '{}', page: 0, pageSize: 50, cursor: {}, ...page }
}

test.each<[string, ShownPage, string, PageCursor | string]>([
  ['more to come', shown(50, { total: 120 }), '1–50 of 120 hits', { from: 50, tied: [] }],
  ['all were shown', shown(50, { total: 100, page: 1 }), '51–100 of 100 hits', 'Last page'],
  ['a short page', shown(1, { total: 1 }), '1–1 of 1 hit', 'Last page'],
  ['nothing', shown(0), '0 of 0 hits', 'Last page'],
  ['not counted', shown(50), '1–50 · total not counted', { from: 50, tied: [] }],
  [
    'the end of the window, unsorted',
    shown(50, { total: 10_000, totalRelation: 'gte', page: 199 }),
    '9,951–10,000 of ≥ 10,000 hits',
    'Add a sort to page past 10,000 hits',
  ],
  [
    'an offset of its own',
    shown(50, { total: 500, baseBody: '{"from":100}' }),
    '101–150 of 500 hits',
    { from: 150, tied: [] },
  ],
])('%s', (_, page, range, next) => {
  expect(rangeText(page)).toBe(range)
  // A page has either a next cursor or a text that says why not, so one column of the table covers
  // both.
  expect(nextPageCursor(page) ?? lastPageText(page)).toEqual(next)
})

test('a later page asks for the same query, digit for digit', () => {
  const query = '{"term":{"id":{"value":12345678901234567890,"boost":1.0}}}'
  // The from and search_after of the body must give way to those of the cursor, or the page would
  // start at the wrong place.
  const body = ` { "from": 5, "query" : ${query}, "search_after":[1] } `
  expect(pageBody(body, { from: 50 }, 50)).toBe(`{"query":${query},"from":50}`)
  // Digits that form a valid JSON number are written bare and unrounded. A leading zero isn't
  // allowed in one, so that value stays a string.
  const searchAfter = ['9223372036854775807', '0123456789012345678', 'x', null]
  expect(pageBody('', { searchAfter }, 50)).toBe(
    '{"search_after":[9223372036854775807,"0123456789012345678","x",null]}',
  )
  expect(queryOfBody(body)).toBe(query)
  // Broken JSON, an array, a body without a query and a null query all count as having none.
  expect(['{', '[]', '{}', '{"query":null}'].map(queryOfBody)).toEqual(Array(4).fill(undefined))
})
