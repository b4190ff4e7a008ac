// Which loaded rows show what the user typed, and not yet what the server made of it? They stand in the grid
// from a commit until the page is read again, and somebody in a hurry edits them.

import type { Row } from '../../../shared/results/query-result'

const rowsAsTyped = new WeakSet<Row>()

export function noteRowsAsTyped(rows: readonly Row[]): void {
  for (const row of rows) rowsAsTyped.add(row)
}

/** Their values cannot be compared with those of the server, which has just got them from here. */
export function isAsTyped(row: Row): boolean {
  return rowsAsTyped.has(row)
}
