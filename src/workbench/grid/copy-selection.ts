// Copies the selected cells or rows of the grid. Masked values are copied as they are shown.

import { dialectFor } from '../../shared/engines/sql-dialect'
import type { Row } from '../../shared/results/query-result'
import { cellToText } from '../store/tables/cell-to-text'
import { insertRules } from '../store/tables/set-by-server'
import { useSession } from '../store/use-session'
import type { CellBlock } from './clipboard-block'
import { writeCells } from './copied-cells'
import { formatRows, type CopyFormat } from './copy-formats'
import { copyTarget } from './copy-target'
import { isThere, type DisplayRow } from './display-rows'
import type { GridModel } from './grid-model'
import { tellOfOtherPages } from './other-pages'
import type { GridCell } from './selection-range'
import { targetRows } from './target-rows'

/** Copies the selected block. Without one, it copies the ticked rows, or else the selected cell. */
export function copySelection(grid: GridModel): void {
  const { anchor, range, rows, tab } = grid
  const row = anchor && rows[anchor.row]
  if (!range && rows.some(({ originalIndex }) => tab.selectedRows.has(originalIndex))) {
    copyRows(grid, 'tsv')
  } else if (range) {
    tellOfOtherPages(grid, copyBlock(grid), copyBlock)
  } else if (anchor && row && isThere(row)) copyCell(grid, anchor)
}

/** Returns the number of rows. */
function copyBlock(grid: GridModel): number {
  const { range, rows, columns, result } = grid
  if (!range) return 0
  const cols = columns.slice(range.p0, range.p1 + 1).map(({ originalIndex }) => originalIndex)
  const chosen = rows.slice(range.r0, range.r1 + 1).filter(isThere)
  const copied = shownRows(grid, chosen)
  const isMasked = hasHidden(grid, chosen, cols)
  write(formatRows('tsv', result.columns, copied, cols), cellTexts(copied, cols), isMasked)
  return chosen.length
}

export function copyCell(grid: GridModel, { row, col }: GridCell): void {
  const text = grid.shownTextAt(row, col) ?? null
  write(text ?? 'NULL', [[text]], hasHidden(grid, grid.rows.slice(row, row + 1), [col]))
}

export function copyRows(grid: GridModel, format: CopyFormat, clickedRow?: number): void {
  const copyAll = (whole: GridModel) =>
    void copyRowsAs(format, { ...whole, tab: { ...whole.tab, selectedRows: new Set() } })
  tellOfOtherPages(grid, copyRowsAs(format, grid, clickedRow), copyAll)
}

/** Returns the number of rows. */
function copyRowsAs(format: CopyFormat, grid: GridModel, clickedRow?: number): number {
  const { anchor, range, rows, columns, result, tab } = grid
  const ticked = targetRows({ ...grid, range: null, anchor: null }, clickedRow)
  const target = copyTarget({
    checkedRows: ticked.some(({ originalIndex }) => tab.selectedRows.has(originalIndex)),
    range,
    anchorRow: clickedRow ?? anchor?.row ?? null,
    visibleCols: columns.map(({ originalIndex }) => originalIndex),
  })
  if (!target) return 0
  const chosen =
    target.rows === 'checked'
      ? ticked
      : rows.slice(target.rows.r0, target.rows.r1 + 1).filter(isThere)
  const copied = shownRows(grid, chosen)
  const { schema, activeConfig } = useSession.getState()
  const { kind, tableSchema = '', tableName: name } = tab
  const table =
    kind === 'table' && name
      ? { schema: tableSchema, name, rules: insertRules(schema, tableSchema, name) }
      : undefined
  const dialect = dialectFor(activeConfig?.engine)
  const text = formatRows(format, result.columns, copied, target.cols, table, dialect)
  if (format === 'tsv')
    write(text, cellTexts(copied, target.cols), hasHidden(grid, chosen, target.cols))
  else void navigator.clipboard.writeText(text).catch(() => {}) // the browser may refuse
  return chosen.length
}

function cellTexts(rows: readonly Row[], cols: readonly number[]): CellBlock {
  return rows.map((row) => cols.map((col) => cellToText(row[col])))
}

function shownRows({ masking }: GridModel, rows: readonly DisplayRow[]) {
  return rows.map(({ row, originalIndex, status, copiedCols }) => {
    const masked = masking.maskRow(row, originalIndex)
    if (status !== 'inserted') return masked
    return row.map((value, col) => (copiedCols?.has(col) ? masked[col] : value))
  })
}

/** Whether presentation mode hides one of these cells. What was typed into a new row is never masked. */
function hasHidden(
  { masking }: GridModel,
  rows: readonly DisplayRow[],
  cols: readonly number[],
): boolean {
  return rows.some(({ row, originalIndex, status, copiedCols }) =>
    cols.some(
      (col) =>
        (row[col] ?? null) !== null &&
        (status !== 'inserted' || copiedCols?.has(col)) &&
        masking.isHidden(originalIndex, col),
    ),
  )
}

function write(text: string, cells: CellBlock, isMasked: boolean): void {
  void writeCells(text, cells, isMasked).catch(() => {}) // the browser may refuse
}
