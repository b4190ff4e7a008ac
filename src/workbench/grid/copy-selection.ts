// Copies what is selected in the grid. Masked values leave it masked.

import { dialectFor } from '../../shared/engines/sql-dialect'
import { insertRules } from '../store/tables/set-by-server'
import { useSession } from '../store/use-session'
import { formatRows, type CopyFormat } from './copy-formats'
import { copyTarget } from './copy-target'
import type { DisplayRow } from './display-rows'
import type { GridModel } from './grid-model'
import type { GridCell } from './selection-range'
import { targetRows } from './target-rows'

/** The selected block or cell, or the ticked rows when there is no block. */
export function copySelection(grid: GridModel): void {
  const { anchor, range, rows, columns, result, tab } = grid
  if (!range && rows.some(({ originalIndex }) => tab.selectedRows.has(originalIndex))) {
    copyRows(grid, 'tsv')
  } else if (range) {
    const cols = columns.slice(range.p0, range.p1 + 1).map(({ originalIndex }) => originalIndex)
    const copied = rows.slice(range.r0, range.r1 + 1)
    write(formatRows('tsv', result.columns, shownRows(grid, copied), cols))
  } else if (anchor) copyCell(grid, anchor)
}

export function copyCell({ shownTextAt }: GridModel, { row, col }: GridCell): void {
  write(shownTextAt(row, col) ?? 'NULL')
}

export function copyRows(grid: GridModel, format: CopyFormat, clickedRow?: number): void {
  const { anchor, range, rows, columns, result, tab } = grid
  const ticked = targetRows({ ...grid, range: null, anchor: null }, clickedRow)
  const target = copyTarget({
    checkedRows: ticked.some(({ originalIndex }) => tab.selectedRows.has(originalIndex)),
    range,
    anchorRow: clickedRow ?? anchor?.row ?? null,
    visibleCols: columns.map(({ originalIndex }) => originalIndex),
  })
  if (!target) return
  const copied = target.rows === 'checked' ? ticked : rows.slice(target.rows.r0, target.rows.r1 + 1)
  const { schema, activeConfig } = useSession.getState()
  const { kind, tableSchema = '', tableName: name } = tab
  const table =
    kind === 'table' && name
      ? { schema: tableSchema, name, rules: insertRules(schema, tableSchema, name) }
      : undefined
  const dialect = dialectFor(activeConfig?.engine)
  write(formatRows(format, result.columns, shownRows(grid, copied), target.cols, table, dialect))
}

function shownRows({ masking }: GridModel, rows: readonly DisplayRow[]) {
  return rows.map(({ row, originalIndex, status }) =>
    status === 'inserted' ? row : masking.maskRow(row, originalIndex),
  )
}

function write(text: string): void {
  void navigator.clipboard.writeText(text).catch(() => {}) // the browser may refuse
}
