// A row that was just saved shows what the user typed until its page is read again. What is staged on it before
// that has nothing to compare, so it gets the values to compare from the page that then arrives.

import type { QueryResult, Row } from '../../../shared/results/query-result'
import { cellToText } from '../tables/cell-to-text'
import { isNewRow, type PendingEdit } from './pending-edit'
import { pkValuesFromRow, rowKeyOf } from './row-key-of'
import { wholeRow } from './whole-row'

export function editsOnNewestRows(
  edits: readonly PendingEdit[],
  { columns, rows }: Pick<QueryResult, 'columns' | 'rows'>,
  pkNames: readonly string[],
): readonly PendingEdit[] {
  if (!edits.some((edit) => !isNewRow(edit) && edit.awaitsRow)) return edits
  const byKey = new Map<string, Row>()
  for (const row of rows) {
    const key = pkValuesFromRow(columns, row, pkNames)
    if (key) byKey.set(rowKeyOf(key), row)
  }
  return edits.map((edit) => {
    const row = !isNewRow(edit) && edit.awaitsRow && byKey.get(edit.rowKey)
    if (!row) return edit
    if (edit.kind === 'delete') {
      const { unguarded: _, awaitsRow: __, ...known } = edit
      return { ...known, originalRow: wholeRow(columns, row) }
    }
    const at = columns.findIndex(({ name }) => name === edit.column)
    const column = columns[at]
    if (!column) return edit
    const { unguarded: _, awaitsRow: __, oldNoEquality: ___, ...known } = edit
    return {
      ...known,
      oldType: column.dataTypeName,
      oldValue: cellToText(row[at]),
      ...(edit.originalRow && { originalRow: wholeRow(columns, row) }),
      ...(column.noEquality && { oldNoEquality: column.noEquality }),
    }
  })
}
