// Table tabs, and the changes to their rows that are not saved yet.

import type { Row } from '../../../shared/results/query-result'
import type { EditConflictReview, NewRow, PendingEdits, PendingEditsErrors } from './pending-edit'
import type { TableFilter, WorkbenchTab } from './workbench-tab'

export interface TableSlice {
  pendingEditsByTab: PendingEdits
  committingTabs: readonly string[] // whose edits are being saved; all but the first wait for their turn
  pendingEditsErrors: PendingEditsErrors
  commitInFlightIds: readonly string[]
  editConflicts: EditConflictReview | null
  editConflictsOpen: boolean

  openTable(
    schema: string,
    table: string,
    options?: { newTab?: boolean; preview?: boolean },
  ): Promise<void>
  openForeignRow(
    schema: string,
    table: string,
    column: string,
    value: unknown,
    more?: readonly { column: string; value: unknown }[],
  ): Promise<void>
  setPage(page: number): void
  setPageSize(size: number): void
  setSort(columnIndex: number): void
  setSelectedCell(cell: WorkbenchTab['selectedCell']): void
  toggleRowSelected(row: number): void
  setSelectedRows(rows: ReadonlySet<number>): void
  clearSelectedRows(): void
  setColumnWidth(columnIndex: number, width: number): void
  addFilter(filter: TableFilter): void
  updateFilter(id: string, patch: Partial<Omit<TableFilter, 'id'>>): void
  removeFilter(id: string): void
  clearFilters(): void
  setHiddenColumns(columns: ReadonlySet<string>): void
  toggleColumnHidden(column: string): void
  showAllColumns(): void
  toggleStickyColumn(column: string): void
  clearStickyColumns(): void
  refreshTable(): void
  resetTableView(): void

  /** `seen` is the row as it was when the user began to type; see `rowAsSeen`. */
  updateCell(rowIndex: number, columnIndex: number, value: string | null, seen?: Row): void
  updateCells(cells: readonly CellChange[]): {
    queued: number
    unchanged: number
    skipped: number
  }
  insertRow(values: Readonly<Record<string, string | undefined>>): void
  /** `copied` are the values that came from another row. */
  insertRows(
    rows: readonly Readonly<Record<string, string | null>>[],
    copied?: NewRow['copied'],
  ): number
  deleteRow(rowIndex: number): void
  deleteRows(rowIndexes: readonly number[]): void
  duplicateRow(rowIndex: number): Promise<void>
  updatePendingInsert(editId: string, column: string, value: string | null): void
  updatePendingInserts(
    changes: readonly { id: string; column: string; value: string | null }[],
  ): void
  discardPendingEdit(editId: string): void
  commitPendingEdits(options?: { tabId?: string; confirmed?: boolean }): Promise<void>
  revertPendingEdits(options?: { tabId?: string }): void
  resolveEditConflict(itemId: string, choice: 'mine' | 'theirs'): void
  closeEditConflicts(): void
  openEditConflicts(): void
}

export interface CellChange {
  readonly rowIndex: number
  readonly columnIndex: number
  readonly value: string | null
  readonly seen?: Row | undefined // the row as it was when the user was asked for the value
}
