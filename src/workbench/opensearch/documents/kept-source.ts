// Does an index keep its documents as they were sent? It may leave out fields that it still searches. Saving such a
// document as it is shown would remove those fields.

import { isRecord } from '../../../shared/is-record'
import { ipc } from '../../base/ipc'
import { assertSuccess } from '../ask-cluster'

export type KeptSource =
  | { readonly state: 'whole' }
  | { readonly state: 'partial'; readonly lost: string } // in words
  | { readonly state: 'unknown' } // not every account may read mappings

export async function readKeptSource(index: string): Promise<KeptSource> {
  const path = `/${encodeURIComponent(index)}/_mapping?filter_path=*.mappings._source`
  try {
    const answer = await ipc.os.request({ method: 'GET', path })
    assertSuccess(answer)
    return keptSource(answer.body)
  } catch {
    return { state: 'unknown' }
  }
}

export function keptSource(mapping: unknown): KeptSource {
  const [index] = Object.values(isRecord(mapping) ? mapping : {})
  const mappings = isRecord(index) && isRecord(index.mappings) ? index.mappings : {}
  const { enabled, includes, excludes } = isRecord(mappings._source) ? mappings._source : {}
  if (enabled === false || enabled === 'false') return { state: 'partial', lost: 'all fields' }
  const [left, kept] = [namesOf(excludes), namesOf(includes)]
  if (left !== '') return { state: 'partial', lost: left }
  return kept === '' ? { state: 'whole' } : { state: 'partial', lost: `all but ${kept}` }
}

/** Writes the names in one line. A single name may come without a list. */
function namesOf(names: unknown): string {
  return [names ?? []].flat().join(', ')
}
