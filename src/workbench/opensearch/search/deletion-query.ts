// Which documents may be deleted as "those that match" a search? Its query finds all of them only if nothing else
// in the search leaves hits out.

import { jsonMembers } from '../documents/json-members'

// A member that is missing here may narrow the search, as `post_filter`, `min_score` and `collapse` do.
const NEVER_NARROW = new Set([
  ...['query', 'from', 'size', 'sort', 'timeout', 'track_total_hits', 'track_scores'],
  ...['aggs', 'aggregations', 'highlight', 'suggest', 'explain', 'profile', 'stats', 'version'],
  ...['_source', 'fields', 'stored_fields', 'docvalue_fields', 'script_fields'],
  ...['seq_no_primary_term', 'indices_boost', 'rescore', 'include_named_queries_score'],
])

const MATCH_ALL = '{"match_all":{}}'

/** Returns the query that matches exactly what the search found, as it is written. Fails if there is none. */
export function deletionQuery(searchBody: string): string {
  if (searchBody.trim() === '') return MATCH_ALL
  const members = jsonMembers(searchBody)
  const narrowing = [...members.keys()].find((name) => !NEVER_NARROW.has(name))
  if (narrowing !== undefined) {
    throw new Error(`"${narrowing}" may hide documents. Put all conditions into "query".`)
  }
  return members.get('query') ?? MATCH_ALL
}
