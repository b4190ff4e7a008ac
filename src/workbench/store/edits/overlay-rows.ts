// The loaded rows of a table as the grid draws them: with the staged values in place, and with a mark on rows
// that are to be deleted, or have been. Staged new rows come after them.

import type { QueryResult, Row } from '../../../shared/results/query-result'
import { editsOf } from './edits-by-tab'
import {
  isNewRow,
  type ExistingRowEdit,
  type NewRow,
  type PendingEdits,
} from '../session/pending-edit'
import { pkValuesFromRow, rowKeyOf } from '../tables/row-key-of'

export interface OverlayRow {
  readonly row: Row
  readonly status: 'clean' | 'edited' | 'deleted' | 'gone' // deleted: staged; gone: saved
  readonly editedCols: ReadonlySet<number>
  readonly editIdByCol: ReadonlyMap<number, string>
  readonly rowKey: string | null // null without a complete key, and while nothing is staged
}

export function overlayRows(
  tabId: string,
  { columns, rows, deletedRows }: Pick<QueryResult, 'columns' | 'rows' | 'deletedRows'>,
  pkNames: readonly string[],
  edits: PendingEdits,
): OverlayRow[] {
  const byRow = new Map<string, ExistingRowEdit[]>()
  for (const edit of editsOf(edits, tabId)) {
    if (isNewRow(edit)) continue
    const ofRow = byRow.get(edit.rowKey)
    if (ofRow) ofRow.push(edit)
    else byRow.set(edit.rowKey, [edit])
  }
  const indexOf = new Map(columns.map(({ name }, index) => [name, index]))
  return rows.map((row, index) => {
    if (deletedRows?.has(index)) return { ...cleanRow(row, null), status: 'gone' }
    if (byRow.size === 0) return cleanRow(row, null)
    const key = pkValuesFromRow(columns, row, pkNames)
    const rowKey = key ? rowKeyOf(key) : null
    const staged = rowKey === null ? undefined : byRow.get(rowKey)
    return staged ? changedRow(row, rowKey, staged, indexOf) : cleanRow(row, rowKey)
  })
}

export function pendingInsertsFor(tabId: string, edits: PendingEdits): NewRow[] {
  return editsOf(edits, tabId).filter(isNewRow)
}

const noColumns: ReadonlySet<number> = new Set()
const noEdits: ReadonlyMap<number, string> = new Map()

function cleanRow(row: Row, rowKey: string | null): OverlayRow {
  return { row, status: 'clean', editedCols: noColumns, editIdByCol: noEdits, rowKey }
}

function changedRow(
  loaded: Row,
  rowKey: string | null,
  edits: readonly ExistingRowEdit[],
  indexOf: ReadonlyMap<string, number>,
): OverlayRow {
  const row = [...loaded]
  const editIdByCol = new Map<number, string>()
  for (const edit of edits) {
    if (edit.kind !== 'update') continue
    const index = indexOf.get(edit.column)
    if (index === undefined) continue
    row[index] = edit.newValue
    editIdByCol.set(index, edit.id)
  }
  const isDeleted = edits.some(({ kind }) => kind === 'delete')
  const status = isDeleted ? 'deleted' : editIdByCol.size > 0 ? 'edited' : 'clean'
  return { row, status, editedCols: new Set(editIdByCol.keys()), editIdByCol, rowKey }
}
