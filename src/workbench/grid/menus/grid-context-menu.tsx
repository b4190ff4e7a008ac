import { useState } from 'react'
import type { GridModel } from '../grid-model'
import type { GridCell } from '../selection-range'
import { samePlaces } from '../../store/tables/same-places'
import { useGridCommand } from '../use-grid-command'
import { useHeldRows } from '../use-held-rows'
import { rectOf } from '../inspection/cell-popover'
import { ContextMenu } from '../../ui/context-menu'
import { CopyEntries, EditEntries, MaskEntries, RowEntries, ViewEntries } from './cell-entries'
import { RelatedEntries } from './related-entries'

interface OpenMenu {
  readonly at: { readonly x: number; readonly y: number }
  readonly cell: GridCell
  readonly result: GridModel['result']
}

/** Lists what can be done with a cell, its row and the rows around it. */
export function GridContextMenu({ grid }: { grid: GridModel }) {
  const { rows, columns, result } = grid
  const [menu, setMenu] = useState<OpenMenu | null>(null)
  const isOpen = menu !== null && samePlaces(menu.result, result)
  useHeldRows(isOpen)

  useGridCommand(grid, 'openMenu', (cell, { at }) => {
    if (rows[cell.row]?.status === 'gone') return false
    const { left, top, height } = rectOf(grid, cell)
    setMenu({ at: at ?? { x: left, y: top + height }, cell, result })
    return true
  })

  const row = menu && rows[menu.cell.row]
  const column = columns.find(({ originalIndex }) => originalIndex === menu?.cell.col)
  const place = menu && row && column && { grid, cell: menu.cell, row, column }
  return (
    <ContextMenu
      label="Cell actions"
      at={isOpen && place ? menu.at : null}
      onClose={() => setMenu(null)}
    >
      {place && (
        <>
          <CopyEntries {...place} />
          <ViewEntries {...place} />
          <EditEntries {...place} />
          <RowEntries {...place} />
          <MaskEntries {...place} />
          <RelatedEntries {...place} />
        </>
      )}
    </ContextMenu>
  )
}
