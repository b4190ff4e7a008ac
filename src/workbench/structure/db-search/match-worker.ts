/*
 * Tests cell texts against a term off the page's thread and answers with booleans in the same rows
 * and columns.
 */
import { cellMatches } from './found-cells'
import type { SearchTerm } from './search-sql'

export interface MatchRequest {
  readonly texts: readonly (readonly (string | null)[])[]
  readonly term: SearchTerm
}

addEventListener('message', ({ data: { texts, term } }: MessageEvent<MatchRequest>) => {
  // Sent ahead because a slow regular expression can delay the answer for long.
  postMessage('started')
  postMessage(texts.map((row) => row.map((text) => cellMatches(text, term))))
})
