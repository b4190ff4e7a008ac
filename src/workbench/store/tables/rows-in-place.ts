// What becomes of the shown rows when their table is read again without the user's asking, such as after a save?
// Each stays in its place and gets its new values, since the next key or press is meant for what stands there. A row
// that is not on the page any more, because it left the filter or has another place in the order, stays as it was.

import type { QueryResult } from '../../../shared/results/query-result'
import { rowKeys } from './row-keys'

/** Returns undefined when no rows are shown yet, or when the table has other columns now. */
export function rowsInPlace(
  shown: QueryResult | null,
  read: QueryResult,
  pkNames: readonly string[],
): QueryResult | undefined {
  const names = ({ columns }: QueryResult) => JSON.stringify(columns.map(({ name }) => name))
  if (!shown || names(shown) !== names(read)) return undefined
  const keys = rowKeys(shown, pkNames)
  const keysNow = rowKeys(read, pkNames)
  const now = new Map(read.rows.map((row, index) => [keysNow[index], row]))
  now.delete(undefined)
  const lastKey = keysNow.at(-1)
  return {
    ...shown,
    rows: shown.rows.map((row, index) => now.get(keys[index]) ?? row),
    movedUp: lastKey !== undefined && !keys.includes(lastKey),
  }
}
