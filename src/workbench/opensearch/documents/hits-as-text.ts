// A page of hits for the clipboard, masked as on the screen.

import { csvEscape, DEFAULT_CSV_OPTIONS } from '../../../shared/exports/csv-text'
import type { OsHit } from '../../../shared/opensearch/records'
import { displayValue } from './display-value'
import type { DocumentMasking } from './document-masking'
import { getPath, sourceOf } from './source-values'

export function hitsToJson(hits: readonly OsHit[], masking: DocumentMasking): string {
  return JSON.stringify(masking.whole(hits.map(hitAsSent)), null, 2)
}

/** Returns a hit in the form in which the cluster sends it. */
export function hitAsSent({ index, id, score, source, routing }: OsHit) {
  return {
    _index: index,
    _id: id,
    _score: score,
    ...(routing !== undefined && { _routing: routing }),
    ...(source !== undefined && { _source: source }),
  }
}

/** Writes hits as CSV. Logs hold what strangers have sent, so no text may begin a formula in a spreadsheet. */
export function hitsToCsv(
  hits: readonly OsHit[],
  columns: readonly string[],
  masking: DocumentMasking,
  { formulaGuard }: { formulaGuard?: boolean | undefined } = {},
): string {
  const options = { ...DEFAULT_CSV_OPTIONS, ...(formulaGuard === false && { formulaGuard }) }
  const rows = hits.map((hit) => [
    ...[hit.index, String(masking.field('_id', hit.id))],
    ...columns.map((path) => displayValue(masking.field(path, getPath(sourceOf(hit), path)))),
  ])
  return [['_index', '_id', ...columns], ...rows]
    .map((fields) => fields.map((field) => csvEscape(field, options)).join(','))
    .join('\n')
}
