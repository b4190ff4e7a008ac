// How the grid's menus, keys and dialogs change cells. Everything here only stages; what could not be staged
// is said below the rows.

import { selectNewestRow } from '../../store/edits/select-newest-row'
import { discardPendingEdits } from '../../store/edits/stage-edits'
import { errorText } from '../../../shared/errors/error-text'
import { activeTab } from '../../store/tabs/patch-tab'
import { useSession } from '../../store/use-session'
import type { DisplayRow } from '../display-rows'
import type { GridModel } from '../grid-model'
import { selectedCells, type GridCell } from '../selection-range'
import { targetRows } from '../target-rows'
import { columnsSetByServer } from '../../store/tables/set-by-server'
import { describeBulkResult, loadedRowsNote } from './bulk-result'
import { clearGridMessage, showGridError, showGridNote } from './grid-messages'

export interface CellWrite extends GridCell {
  readonly value: string | null
}

/** False when the value could not be staged, which is said below the rows. */
export function writeCell(grid: GridModel, cell: GridCell, value: string | null): boolean {
  return tryToStage(grid, () => stageCell(grid, cell, value))
}

/** The cells before one that cannot be changed stay staged. */
export function setSelectionNull(grid: GridModel): boolean {
  const { anchor, range, columns, rows } = grid
  const cells = selectedCells(anchor, range, columns)
  return tryToStage(grid, () => {
    if (cells.length === 1) return stageCell(grid, cells[0]!, null)
    const refusalAt = ({ row, col }: GridCell) => rows[row] && refusalOf(grid, rows[row], col)
    const refused = cells.find(refusalAt)
    const writes = refused ? cells.slice(0, cells.indexOf(refused)) : cells
    stageCells(
      grid,
      writes.map((cell) => ({ ...cell, value: null })),
    )
    if (refused) throw new Error(refusalAt(refused))
  })
}

export interface StageWritesOptions {
  readonly verb: string // "Pasted", as the note begins
  readonly alwaysNamesLoadedRows?: boolean
  readonly ending?: string // of the note: what else there is to say
}

/** Many cells at once, with a note on what became of them. */
export function stageWrites(
  grid: GridModel,
  writes: readonly CellWrite[],
  { verb, alwaysNamesLoadedRows = false, ending = '' }: StageWritesOptions,
): boolean {
  const { rows, tab } = grid
  return tryToStage(grid, () => {
    const counts = stageCells(grid, writes)
    const loaded = rows.filter(({ insert }) => !insert).length
    const touched = new Set(writes.map(({ row }) => row)).size
    const note = describeBulkResult({
      ...{ verb, ...counts },
      loadedNote:
        alwaysNamesLoadedRows || touched >= loaded
          ? loadedRowsNote(loaded, tab.totalRowCount)
          : undefined,
    })
    showGridNote(tab.id, `${note} ${ending}`.trim())
  })
}

/** All at once, since thousands may be changed. What cannot be changed is left as it is. */
function stageCells(
  grid: GridModel,
  writes: readonly CellWrite[],
): { staged: number; unchanged: number; skipped: number } {
  const { rows, result, tab } = grid
  const updates: { rowIndex: number; columnIndex: number; value: string | null }[] = []
  const inserts: { id: string; column: string; value: string | null }[] = []
  let skipped = 0
  const setByServer = columnsSetByServer(
    useSession.getState().schema,
    tab.tableSchema ?? '',
    tab.tableName ?? '',
  )
  for (const { row, col, value } of writes) {
    const target = rows[row]
    const column = result.columns[col]
    const isRefused = !target || !column || setByServer.has(column.name)
    if (isRefused || refusalOf(grid, target, col)) skipped++
    else if (target.insert) inserts.push({ id: target.insert.id, column: column.name, value })
    else updates.push({ rowIndex: target.originalIndex, columnIndex: col, value })
  }
  const { updateCells, updatePendingInserts } = useSession.getState()
  const counts = updateCells(updates)
  updatePendingInserts(inserts)
  return {
    staged: counts.queued + inserts.length,
    unchanged: counts.unchanged,
    skipped: skipped + counts.skipped,
  }
}

/** Restores rows only when all of them are marked. New rows are taken back. */
export function deleteOrRestoreRows(grid: GridModel, clickedRow?: number): boolean {
  return tryToStage(grid, () => {
    const added: string[] = []
    const loaded: number[] = []
    for (const { insert, originalIndex } of targetRows(grid, clickedRow)) {
      if (insert) added.push(insert.id)
      else loaded.push(originalIndex)
    }
    discardPendingEdits(useSession.setState, added)
    if (loaded.length > 0) useSession.getState().deleteRows(loaded)
  })
}

/** The copy comes after the other new rows. */
export async function duplicateRowAt({ rows, tab }: GridModel, row: number): Promise<void> {
  const source = rows[row]
  if (!source) return
  clearGridMessage({ onlyError: true })
  try {
    const { insertRows, duplicateRow } = useSession.getState()
    // As staged, and not through the insert form, which takes an empty text for no value.
    if (source.insert) insertRows([source.insert.values ?? {}], source.insert.copied)
    else await duplicateRow(source.originalIndex)
    selectNewestRow()
  } catch (error) {
    showGridError(tab.id, errorText(error))
  }
}

/** Why a cell may not be changed; undefined when it may. */
export function refusalOf(
  { masking }: GridModel,
  { status, originalIndex }: DisplayRow,
  col: number,
): string | undefined {
  if (status === 'deleted') return 'this row is marked for deletion — restore it first'
  if (status !== 'inserted' && masking.isHidden(originalIndex, col)) {
    return 'this cell is masked in presentation mode — reveal it before editing'
  }
  return undefined
}

function stageCell(grid: GridModel, { row, col }: GridCell, value: string | null): void {
  const target = grid.rows[row]
  const column = grid.result.columns[col]
  if (!target || !column) return
  const { updateCell, updatePendingInsert } = useSession.getState()
  if (target.insert) {
    updatePendingInsert(target.insert.id, column.name, value)
    return
  }
  const refusal = refusalOf(grid, target, col)
  if (refusal) throw new Error(refusal)
  updateCell(target.originalIndex, col, value)
}

function tryToStage({ tab, result }: GridModel, stage: () => void): boolean {
  clearGridMessage({ onlyError: true })
  try {
    // Cells are named by their places among the rows in front, and those may be others after a wait.
    if (activeTab(useSession.getState())?.queryResult !== result) {
      throw new Error('other rows are shown by now — nothing was staged')
    }
    stage()
    return true
  } catch (error) {
    showGridError(tab.id, errorText(error))
    return false
  }
}
