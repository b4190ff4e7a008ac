import type { ComponentProps } from 'react'
import { clamp } from '../../base/clamp'
import type { GridModel } from '../grid-model'
import type { GridCell } from '../selection-range'
import { cn } from '../../ui/cn'
import { Popover, PopoverAnchor, PopoverContent } from '../../ui/popover'

/** Where a cell was on the screen when its popover opened. It may have been scrolled away since. */
export interface CellRect {
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
}

/**
 * Returns where the cell is on the screen. After "select all" it may lie outside the grid's window: then the
 * nearest edge counts.
 */
export function rectOf(grid: GridModel, cell: GridCell): CellRect {
  const element = grid.elementOf(cell)
  const shown = element?.closest('[role="grid"]')?.getBoundingClientRect()
  if (!element || !shown) return OUT_OF_SIGHT
  const rect = element.getBoundingClientRect()
  const left = clamp(rect.left, shown.left, shown.right)
  const top = clamp(rect.top, shown.top, shown.bottom)
  return {
    left,
    top,
    width: clamp(rect.right, shown.left, shown.right) - left,
    height: clamp(rect.bottom, shown.top, shown.bottom) - top,
  }
}

const OUT_OF_SIGHT: CellRect = { left: 100, top: 100, width: 0, height: 0 }

export interface CellPopoverProps extends ComponentProps<'div'> {
  readonly 'aria-label': string
  readonly at: CellRect
  readonly onClose: () => void
}

/** A popover below a cell. The grid keeps the focus, so its keys go on working. */
export function CellPopover({ at, onClose, className, ...content }: CellPopoverProps) {
  return (
    <Popover open onOpenChange={(open) => !open && onClose()}>
      <PopoverAnchor className="pointer-events-none fixed" style={at} />
      <PopoverContent
        sideOffset={4}
        onOpenAutoFocus={(event) => event.preventDefault()}
        onCloseAutoFocus={(event) => event.preventDefault()}
        className={cn(
          'flex max-h-(--radix-popover-content-available-height) max-w-[92vw] flex-col p-0',
          className,
        )}
        {...content}
      />
    </Popover>
  )
}
