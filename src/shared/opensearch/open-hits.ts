// A page of hits crosses the processes as the bytes of a JSON text, which only the page opens: packing a
// thousand documents field by field, twice on the way, takes longer than the search.

import type { OsHit, OsSearchInTransit, OsSearchResult } from './records'

export function packHits(result: OsSearchResult): OsSearchInTransit {
  return { ...result, hits: new TextEncoder().encode(JSON.stringify(result.hits)) }
}

export function openHits(result: OsSearchInTransit): OsSearchResult {
  const { hits } = result
  if (Array.isArray(hits)) return { ...result, hits }
  return { ...result, hits: JSON.parse(new TextDecoder().decode(hits)) as OsHit[] }
}
