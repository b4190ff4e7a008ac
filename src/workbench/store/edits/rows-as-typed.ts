// Which loaded rows show what the user typed, and not yet what the server made of it? The grid has such rows
// from a commit until the page is read again, and the user may edit them before that.

import type { Row } from '../../../shared/results/query-result'

const rowsAsTyped = new WeakSet<Row>()

export function noteRowsAsTyped(rows: readonly Row[]): void {
  for (const row of rows) rowsAsTyped.add(row)
}

/** Whether the row shows values that were just sent from here. They cannot be compared with those of the server. */
export function isAsTyped(row: Row): boolean {
  return rowsAsTyped.has(row)
}
