// Which loaded rows show what the user typed, and not yet what the server made of it? The grid has such rows
// from a commit until the page is read again, and the user may edit them before that.

import type { Row } from '../../../shared/results/query-result'

// The columns that were typed, by their indexes. All of a new row, whose defaults are not shown either.
const typedColumns = new WeakMap<Row, ReadonlySet<number> | 'all'>()

export function noteNewRowAsTyped(row: Row): void {
  typedColumns.set(row, 'all')
}

/** `former` is what the grid showed of the row until now, which may be as typed as well. */
export function noteRowAsTyped(row: Row, columns: ReadonlySet<number>, former?: Row): void {
  const before = former && typedColumns.get(former)
  typedColumns.set(row, before === 'all' ? before : new Set([...(before ?? []), ...columns]))
}

/** Whether the row shows values that were just sent from here. They cannot be compared with those of the server. */
export function isAsTyped(row: Row): boolean {
  return typedColumns.has(row)
}

/** The other cells of such a row are as they were loaded, and somebody may have changed them since. */
export function isCellAsTyped(row: Row, column: number): boolean {
  const typed = typedColumns.get(row)
  return typed === 'all' || typed?.has(column) === true
}
