import type { ReactNode } from 'react'
import { cn } from '../ui/cn'
import { ROW_HEIGHT_PX } from '../ui/row-window'
import type { PlacedColumn } from './visible-columns'

/**
 * Lays its children over a cell. They stand among the rows, so they scroll with the cell, and a screen reader
 * finds them in it. The wrapper itself ignores the pointer.
 */
export function CellPlace({
  row,
  column: { left, width, pinnedAt, position },
  children,
}: {
  row: number
  column: PlacedColumn
  children: ReactNode
}) {
  return (
    <div
      role="row"
      aria-rowindex={row + 2}
      style={{ top: row * ROW_HEIGHT_PX }}
      className="pointer-events-none absolute left-0 z-10 flex w-full"
    >
      <div
        role="gridcell"
        aria-colindex={position + 2}
        style={{ marginLeft: left, left: pinnedAt, width }}
        className={cn('relative h-6 shrink-0', pinnedAt !== undefined && 'sticky')}
      >
        {children}
      </div>
    </div>
  )
}
