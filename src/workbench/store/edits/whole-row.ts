// The loaded values of a row, as a commit compares them. Thousands of edits may share one row.

import type { ColumnMeta, Row } from '../../../shared/results/query-result'
import { cellToText } from '../tables/cell-to-text'
import type { ColumnValue } from '../session/pending-edit'

const wholeRows = new WeakMap<Row, ColumnValue[]>()

export function wholeRow(columns: readonly ColumnMeta[], row: Row): ColumnValue[] {
  const known = wholeRows.get(row)
  if (known) return known
  const values = columns.map(({ name, dataTypeName: type, noEquality }, index) => ({
    column: name,
    value: cellToText(row[index]),
    type,
    ...(noEquality && { noEquality }),
  }))
  wholeRows.set(row, values)
  return values
}
