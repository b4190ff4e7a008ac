// The rows of a commit as the server stored them, triggers and computed values included. The grid shows them and the
// next edit compares them, since a typed value may be written differently there.

import type { EditBatchAnswer } from '../../../shared/edits/edit-batch'
import type { ColumnMeta, Row } from '../../../shared/results/query-result'
import type { EditBatch } from './build-edit-batch'
import type { ChangedCell } from '../session/pending-edit'
import { readingOf } from '../tables/reading'
import { wholeRow } from './whole-row'

export interface StoredRows {
  readonly columns: readonly ColumnMeta[] // of the grid when the commit was sent
  readonly byEdit: ReadonlyMap<string, Row> // lacks rows that the server does not show
}

export function storedRows(
  { columns, editIds }: EditBatch,
  { stored = [] }: EditBatchAnswer,
): StoredRows {
  const byEdit = stored.flatMap(({ index, values }) =>
    (editIds[index] ?? []).map((id) => [id, values] as const),
  )
  return { columns, byEdit: new Map(byEdit) }
}

/** What an edit of that row needs to know of it. */
export function loadedRow(
  { columns, byEdit }: StoredRows,
  editId: string,
): Pick<ChangedCell, 'originalRow' | 'reading'> {
  const row = byEdit.get(editId)
  const reading = row && readingOf(row)
  return { ...(row && { originalRow: wholeRow(columns, row) }), ...(reading && { reading }) }
}
