import { ClipboardPaste, Copy, Eye, EyeOff, Pencil, Trash2, Undo2 } from 'lucide-react'
import { formatKeys } from '../../../shared/keymap/format-binding'
import { fillDown } from '../cells/fill-down'
import { showGridError } from '../cells/grid-messages'
import { SET_NULL_KEYS } from '../cells/set-null-keys'
import { deleteOrRestoreRows, duplicateRowAt } from '../cells/stage-cells'
import { isMac, kbd } from '../../ui/shortcut'
import { COPY_FORMATS } from '../copy-formats'
import { copyCell, copyRows, copySelection } from '../copy-selection'
import { isTypedCell, type DisplayRow } from '../display-rows'
import type { GridModel } from '../grid-model'
import type { GridCell } from '../selection-range'
import { targetRows } from '../target-rows'
import type { PlacedColumn } from '../visible-columns'
import { revealKey, useReveal } from '../../store/presentation/use-reveal'
import { useSession } from '../../store/use-session'
import { MenuLabel, MenuSeparator } from '../../ui/menu'
import { MenuItem } from '../../ui/menu-item'
import { readClipboard } from './read-clipboard'

/** The cell that the menu was opened on. */
export interface MenuPlace {
  readonly grid: GridModel
  readonly cell: GridCell
  readonly row: DisplayRow
  readonly column: PlacedColumn
}

export function CopyEntries({ grid, cell }: MenuPlace) {
  const { range, rows, tab, writable } = grid
  const hasTicked = rows.some(({ originalIndex }) => tab.selectedRows.has(originalIndex))
  return (
    <>
      <MenuItem
        icon={<Copy />}
        label={range ? 'Copy selection' : 'Copy value'}
        hint={kbd('C')}
        onClick={() => (range ? copySelection(grid) : copyCell(grid, cell))}
      />
      <MenuLabel>
        {range && !hasTicked ? 'Copy selection as' : `Copy ${rowsLabel(grid, cell)} as`}
      </MenuLabel>
      {COPY_FORMATS.map(({ value, label }) => (
        <MenuItem key={value} label={label} onClick={() => copyRows(grid, value, cell.row)} />
      ))}
      {writable && (
        <>
          <MenuSeparator />
          <MenuItem
            icon={<ClipboardPaste />}
            label="Paste"
            hint={kbd('V')}
            onClick={() => void pasteFromClipboard(grid, cell)}
          />
        </>
      )}
    </>
  )
}

export function ViewEntries({ grid, cell }: MenuPlace) {
  return (
    <>
      <MenuSeparator />
      <MenuItem label="View value" hint="Space" onClick={() => grid.run('viewValue', cell)} />
      <MenuItem label="View row" hint="Enter" onClick={() => grid.run('viewRow', cell)} />
    </>
  )
}

/** Changes of cells, of which nothing reaches the database before the commit. */
export function EditEntries({ grid, cell, row, column }: MenuPlace) {
  const { writable, range } = grid
  if (!writable || row.status === 'deleted') return null
  const editId = row.editIdByCol.get(column.originalIndex)
  return (
    <>
      <MenuSeparator />
      <MenuItem
        icon={<Pencil />}
        label="Edit value"
        hint="F2"
        onClick={() => grid.run('editCell', cell)}
      />
      <MenuItem
        label={range ? 'Set selection to NULL' : 'Set NULL'}
        hint={SET_NULL_KEYS}
        onClick={() => grid.run('setNull', cell)}
      />
      <MenuItem
        label={range ? 'Set selection to value…' : 'Set value…'}
        onClick={() => grid.run('setValue', cell)}
      />
      {range && range.r1 > range.r0 && (
        <MenuItem label="Fill down" hint={kbd('D')} onClick={() => void fillDown(grid)} />
      )}
      <MenuItem
        label="Find & replace…"
        hint={formatKeys('⇧⌘H', isMac)}
        onClick={() => grid.run('findAndReplace', cell)}
      />
      {editId !== undefined && (
        <MenuItem
          icon={<Undo2 />}
          label="Discard change"
          onClick={() => useSession.getState().discardPendingEdit(editId)}
        />
      )}
    </>
  )
}

export function RowEntries({ grid, cell, row: { insert } }: MenuPlace) {
  if (!grid.writable) return null
  if (insert) {
    return (
      <>
        <MenuSeparator />
        <MenuItem
          icon={<Trash2 />}
          label="Remove new row"
          onClick={() => useSession.getState().discardPendingEdit(insert.id)}
        />
      </>
    )
  }
  const areMarked = targetRows(grid, cell.row).every(({ status }) => status === 'deleted')
  return (
    <>
      <MenuSeparator />
      <MenuItem
        label="Duplicate row"
        hint={kbd('D')}
        onClick={() => void duplicateRowAt(grid, cell.row)}
      />
      <MenuItem
        icon={areMarked ? <Undo2 /> : <Trash2 />}
        tone={areMarked ? 'default' : 'danger'}
        label={`${areMarked ? 'Restore' : 'Delete'} ${rowsLabel(grid, cell)}`}
        hint={kbd('⌫')}
        onClick={() => deleteOrRestoreRows(grid, cell.row)}
      />
    </>
  )
}

export function MaskEntries({ grid: { masking, tab }, row, column }: MenuPlace) {
  const { originalIndex: col } = column
  if (!masking.masked.has(col) || isTypedCell(row, col)) return null
  return (
    <>
      <MenuSeparator />
      {masking.isHidden(row.originalIndex, col) ? (
        <MenuItem
          icon={<Eye />}
          label="Reveal value (10 s)"
          onClick={() => masking.reveal(row.originalIndex, col)}
        />
      ) : (
        <MenuItem
          icon={<EyeOff />}
          label="Mask value again"
          onClick={() => useReveal.getState().hide(revealKey(tab.id, row.originalIndex, col))}
        />
      )}
    </>
  )
}

/** "row", or "3 rows" when an action on the clicked one applies to all of them. */
function rowsLabel(grid: GridModel, { row }: GridCell): string {
  const count = targetRows(grid, row).length
  return count === 1 ? 'row' : `${count.toLocaleString('en-US')} rows`
}

async function pasteFromClipboard(grid: GridModel, cell: GridCell): Promise<void> {
  try {
    const text = await readClipboard()
    if (text) grid.run('paste', cell, { text })
  } catch {
    showGridError(grid.tab.id, `Clipboard not readable here — focus the grid and press ${kbd('V')}`)
  }
}
