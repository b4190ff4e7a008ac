// Where the cluster keeps a document, and which state of it the user has seen.

import type { OsHit } from '../../../shared/opensearch/records'

/** Documents with different routings may have the same id. */
export type DocumentPlace = Pick<OsHit, 'index' | 'id' | 'routing'>

/** A change is refused when the document is no longer as it was then. */
export type SeenDocument = DocumentPlace & Pick<OsHit, 'seqNo' | 'primaryTerm'>

/** Fails for the ids "." and "..", which would lead somewhere else. */
export function documentPath({ index, id }: DocumentPlace, endpoint = '_doc'): string {
  if (id === '.' || id === '..') {
    throw new Error(
      `A document with the id "${id}" has no address of its own. Use a query instead.`,
    )
  }
  return `/${encodeURIComponent(index)}/${endpoint}/${encodeURIComponent(id)}`
}

/**
 * Returns the parameters of a change. The index is refreshed at once: to wait for its own refresh may take for ever.
 */
export function changeParameters({ routing, seqNo, primaryTerm }: SeenDocument): URLSearchParams {
  const parameters = new URLSearchParams({ refresh: 'true' })
  if (routing !== undefined) parameters.set('routing', routing)
  if (seqNo !== undefined && primaryTerm !== undefined) {
    parameters.set('if_seq_no', String(seqNo))
    parameters.set('if_primary_term', String(primaryTerm))
  }
  return parameters
}
