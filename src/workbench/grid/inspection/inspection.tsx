/*
 * Answers the grid's viewValue and viewRow commands by taking a snapshot of the cell or row and
 * showing it. A value opens in a popover; a row opens in a sheet, or in the right panel when the
 * canvas is in database mode. While rendering, the open value is compared with the grid and either
 * carried over to new rows or dropped, whereas the row's snapshot stays until it is closed. Both
 * close through one function that returns the focus to the grid.
 */
import { useState } from 'react'
import { exactTextAt, isLoadedInexactly } from '../cells/exact-text'
import type { CellText } from '../cell-display'
import { isStagedCell } from '../display-rows'
import type { GridModel } from '../grid-model'
import type { GridCell } from '../selection-range'
import { useGridCommand } from '../use-grid-command'
import { samePlaces } from '../../store/tables/same-places'
import { useSession } from '../../store/use-session'
import { CellDetailDialog, type CellDetail } from './cell-detail-dialog'
import { rectOf } from './cell-popover'
import { RowDetailSheet, type RowDetail } from './row-detail-sheet'

/**
 * The parts of the grid at the time of opening. They are compared by identity, so a later render
 * notices a replaced array without looking into it.
 */
interface Opened extends Pick<GridModel, 'anchor' | 'result' | 'rows' | 'masking'> {
  readonly cell: GridCell
  readonly detail: CellDetail
  readonly shownText: CellText // of the grid, which may lack what `detail` has read
}

/** Shows the selected cell or row in full. */
export function Inspection({ grid }: { grid: GridModel }) {
  const { anchor, result, rows, masking, refocus } = grid
  const [opened, setOpened] = useState<Opened | null>(null)
  const [row, setRow] = useState<RowDetail | null>(null)
  // The value closes when another cell is selected, and when other rows are shown or this one has another value.
  if (opened && (opened.anchor !== anchor || opened.rows !== rows || opened.masking !== masking)) {
    const { row, col } = opened.cell
    // Reloaded rows alone do not close the value. If the anchor, the places and the shown text are
    // the same, the snapshot takes over the new result, rows and masking; otherwise the check
    // above would hold again on the next render, and on without end.
    const isSame = anchor === opened.anchor && samePlaces(opened.result, result)
    const text = grid.shownTextAt(row, col)
    setOpened(isSame && text === opened.shownText ? { ...opened, result, rows, masking } : null)
  }

  useGridCommand(grid, 'viewValue', (cell) => {
    if (!rows[cell.row]) return false
    const isShown = opened?.cell.row === cell.row && opened.cell.col === cell.col
    const shownText = grid.shownTextAt(cell.row, cell.col)
    const shown = { anchor, result, rows, masking, cell, shownText, detail: cellDetail(grid, cell) }
    // The same command on the cell that is already open closes it.
    setOpened(isShown ? null : shown)
    if (!isShown && isReadExactly(grid, cell)) {
      // The popover opens at once with the loaded text, and the exact one replaces it later. The
      // answer counts only while the open value still has this very cell object, which a
      // carry-over to new rows keeps. After closing, nothing is reopened.
      void exactTextAt(grid, cell).then(
        (text) =>
          setOpened((now) =>
            now?.cell === shown.cell ? { ...now, detail: { ...now.detail, text } } : now,
          ),
        () => {}, // the loaded text stays
      )
    }
    return true
  })
  useGridCommand(grid, 'viewRow', (cell) => {
    if (!rows[cell.row]) return false
    const { canvasMode, setRightPanelMode } = useSession.getState()
    if (canvasMode === 'database') setRightPanelMode('details')
    else setRow(rowDetail(grid, cell.row))
    return true
  })

  function close() {
    setOpened(null)
    setRow(null)
    refocus()
  }

  return (
    <>
      {opened && <CellDetailDialog detail={opened.detail} onClose={close} />}
      {row && <RowDetailSheet detail={row} onClose={close} />}
    </>
  )
}

function isReadExactly(grid: GridModel, cell: GridCell): boolean {
  const { rows, masking, tab } = grid
  // A hidden value is not read again, so its exact text cannot replace the mask. The -1 stands for
  // a row that is not there.
  const isHidden = masking.isHidden(rows[cell.row]?.originalIndex ?? -1, cell.col)
  return tab.kind === 'table' && !isHidden && isLoadedInexactly(grid, cell)
}

function cellDetail(grid: GridModel, cell: GridCell): CellDetail {
  return {
    ...shownValue(grid, cell),
    anchorRect: rectOf(grid, cell),
    referencedBy: referencesTo(grid, cell),
  }
}

/**
 * Row numbers start at 1 and run on across pages, which count from 0: row 4 of page 2 with 100
 * rows a page is 2 * 100 + 4 + 1 = 205.
 */
function rowDetail(grid: GridModel, row: number): RowDetail {
  const { tab, result } = grid
  return {
    tabTitle: tab.title,
    rowNumber: tab.page * tab.pageSize + row + 1,
    fields: result.columns.map((_, col) => shownValue(grid, { row, col })),
  }
}

/**
 * typeof null is 'object' too, so a NULL also counts as structured here; readValue parses nothing
 * unless there is a text.
 */
function shownValue({ result, rows, shownTextAt }: GridModel, { row, col }: GridCell) {
  const { name = '', dataTypeName = '' } = result.columns[col] ?? {}
  return {
    columnName: name || '?column?',
    typeName: dataTypeName,
    text: shownTextAt(row, col),
    isStructured: typeof rows[row]?.row[col] === 'object',
  }
}

/** Returns the keys of other tables that refer to this value; none for a staged or a masked one. */
function referencesTo({ tab, rows, result, masking }: GridModel, { row, col }: GridCell) {
  const shown = rows[row]
  if (tab.kind !== 'table' || !shown || isStagedCell(shown, col)) return []
  // A foreign key that is NULL refers to no row, so there would be nothing to open.
  if (shown.row[col] === null || masking.isHidden(shown.originalIndex, col)) return []
  const foreignKeys = useSession.getState().schema?.foreignKeys ?? []
  return foreignKeys.filter(
    ({ refSchema, refTable, refColumn }) =>
      refSchema === tab.tableSchema &&
      refTable === tab.tableName &&
      refColumn === result.columns[col]?.name,
  )
}
