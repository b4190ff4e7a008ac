// Opens the pieces in which the long text of a raw answer arrives. The code that packs them is in
// another file, so that the page does not load it.

import { openedRows } from '../results/open-rows'
import type { OsRawResponse } from './records'

export interface OpenedRawResponse extends Omit<OsRawResponse, 'rows'> {
  /** Takes the place of a long body. The text stays in pieces, which costs less while only its beginning is shown. */
  readonly pieces?: readonly string[]
}

export function openRawResponse({ rows, ...response }: OsRawResponse): OpenedRawResponse {
  return rows ? { ...response, pieces: openedRows(rows).flat() as string[] } : response
}
