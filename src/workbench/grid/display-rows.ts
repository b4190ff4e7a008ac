// The rows as the grid shows them: a SQL result sorted and cut into pages here, a table's page as the
// server sent it, with the staged changes laid over it.

import type { QueryResult, Row } from '../../shared/results/query-result'
import { overlayRows, pendingInsertsFor } from '../store/edits/overlay-rows'
import { isCopiedValue, type NewRow, type PendingEdits } from '../store/session/pending-edit'
import { ownValue } from '../base/own-value'
import type { IndexedRow } from './sort-rows'

export interface DisplayRow {
  readonly row: Row // staged changes included
  readonly originalIndex: number // in the result; -1 for a staged new row
  readonly status: 'clean' | 'edited' | 'deleted' | 'gone' | 'inserted' // gone: not in the table any more
  readonly editedCols: ReadonlySet<number>
  readonly editIdByCol: ReadonlyMap<number, string>
  readonly rowKey: string | null
  readonly insert?: NewRow
  readonly copiedCols?: ReadonlySet<number> // the columns of a new row that were copied from another one
}

/**
 * Whether the row is still in the table. One that is not can be selected, or what is typed after a press on it would go
 * to the cell that was selected before. But it takes no change, and is left out of copies.
 */
export function isThere({ status }: Pick<DisplayRow, 'status'>): boolean {
  return status !== 'gone'
}

/** Whether the cell shows what is staged for it, which is a text. */
export function isStagedCell(
  { status, editedCols }: Pick<DisplayRow, 'status' | 'editedCols'>,
  col: number,
): boolean {
  return status === 'inserted' || editedCols.has(col)
}

/** Whether the cell shows what the user typed, which is never masked. A copy of a masked value is. */
export function isTypedCell(
  row: Pick<DisplayRow, 'status' | 'editedCols' | 'copiedCols'>,
  col: number,
): boolean {
  return isStagedCell(row, col) && !row.copiedCols?.has(col)
}

export function pageOfResult(
  rows: readonly Row[],
  sorted: readonly IndexedRow[] | undefined,
  page: number,
  pageSize: number,
): DisplayRow[] {
  return sorted
    ? slicePageSorted(sorted, page, pageSize).map(cleanRow)
    : slicePageUnsorted(rows, page, pageSize).map(cleanRow)
}

export function slicePageUnsorted(
  rows: readonly Row[],
  page: number,
  pageSize: number,
): IndexedRow[] {
  const start = Math.max(0, page * pageSize)
  return rows
    .slice(start, start + pageSize)
    .map((row, offset) => ({ row, originalIndex: start + offset }))
}

export function slicePageSorted(
  ordered: readonly IndexedRow[],
  page: number,
  pageSize: number,
): readonly IndexedRow[] {
  const start = Math.max(0, page * pageSize)
  return ordered.slice(start, start + pageSize)
}

export function rowsOfTable(
  tabId: string,
  result: QueryResult,
  pkNames: readonly string[],
  edits: PendingEdits,
): DisplayRow[] {
  const { columns } = result
  const loaded = overlayRows(tabId, result, pkNames, edits)
  return [
    ...loaded.map((row, index) => ({ ...row, originalIndex: index })),
    ...pendingInsertsFor(tabId, edits).map((insert) => ({
      ...cleanRow({
        row: columns.map(({ name }) => ownValue(insert.values, name)),
        originalIndex: -1,
      }),
      status: 'inserted' as const,
      insert,
      copiedCols: new Set(
        columns.flatMap(({ name }, col) => (isCopiedValue(insert, name) ? [col] : [])),
      ),
    })),
  ]
}

const noColumns: ReadonlySet<number> = new Set()
const noEdits: ReadonlyMap<number, string> = new Map()

function cleanRow({ row, originalIndex }: IndexedRow): DisplayRow {
  return {
    row,
    originalIndex,
    status: 'clean',
    rowKey: null,
    editedCols: noColumns,
    editIdByCol: noEdits,
  }
}
