import type { ReactNode } from 'react'
import { cn } from '../ui/cn'
import { ROW_HEIGHT_PX } from '../ui/row-window'
import type { PlacedColumn } from './visible-columns'

/** Lays something over a cell, from among the rows. It scrolls with the cell and takes no pointer itself. */
export function CellPlace({
  row,
  column: { left, width, pinnedAt },
  children,
}: {
  row: number
  column: PlacedColumn
  children: ReactNode
}) {
  return (
    <div
      style={{ top: row * ROW_HEIGHT_PX }}
      className="pointer-events-none absolute left-0 z-10 flex w-full"
    >
      <div
        style={{ marginLeft: left, left: pinnedAt, width }}
        className={cn('relative h-6 shrink-0', pinnedAt !== undefined && 'sticky')}
      >
        {children}
      </div>
    </div>
  )
}
