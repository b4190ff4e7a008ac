// Does a row still stand where it stood? What the user has selected, opened or begun to type is remembered by its
// place in the shown rows, and holds for as long as this is true.

import type { QueryResult } from '../../../shared/results/query-result'

type Shown = QueryResult | null | undefined

export function samePlaces(before: Shown, now: Shown): boolean {
  return (before?.places ?? before) === (now?.places ?? now)
}
