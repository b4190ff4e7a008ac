// Which staged new rows stand below all others? Where a reading has added rows below them, they have kept their places.

import type { QueryResult } from '../../../shared/results/query-result'
import type { NewRow } from '../session/pending-edit'

export function stagedBelow(
  { newRows }: Pick<QueryResult, 'newRows'>,
  staged: readonly NewRow[],
): readonly NewRow[] {
  if (!newRows?.size) return staged
  const placed = new Set(newRows.values())
  return staged.filter(({ id }) => !placed.has(id))
}
