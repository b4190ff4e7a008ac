// Which values did the user see when an editor was opened? The table may be read again while somebody types, and what others
// have changed by then must not pass for seen: the commit compares the row with what the editor was opened on. Only what
// the user has saved in it meanwhile counts as seen.

import type { Row } from '../../../shared/results/query-result'
import { noteSameReading } from './reading'

interface Successor {
  readonly row: Row
  readonly savedCols: readonly number[] // those that the user has saved; all others were only read
}

const successors = new WeakMap<Row, Successor>()

/** Notes which row is shown in the place of another, and is the same one in the table. */
export function noteSuccessor(before: Row, now: Row, savedCols: readonly number[] = []): void {
  if (now !== before) successors.set(before, { row: now, savedCols })
}

/**
 * The row as a commit is to compare it after a change of this column, which the user began when that row was shown. Where
 * the user has saved the row since, the rest of it is as it was stored then: the server may have set more than was typed.
 */
export function rowAsSeen(shown: Row, col: number): Row {
  let seen = shown
  for (let next = successors.get(shown); next; next = successors.get(next.row)) {
    const { row, savedCols } = next
    if (savedCols.length === 0) continue
    seen = savedCols.includes(col) ? row : row.with(col, seen[col])
    noteSameReading(row, seen)
  }
  return seen
}
