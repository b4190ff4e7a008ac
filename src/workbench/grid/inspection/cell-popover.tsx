import type { ComponentProps } from 'react'
import type { GridModel } from '../grid-model'
import type { GridCell } from '../selection-range'
import { cn } from '../../ui/cn'
import { Popover, PopoverAnchor, PopoverContent } from '../../ui/popover'

/** Where a cell stood on the screen when it was asked about; it may be scrolled away since. */
export interface CellRect {
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
}

export function rectOf(grid: GridModel, cell: GridCell): CellRect {
  const { left, top, width, height } = grid.elementOf(cell)?.getBoundingClientRect() ?? OUT_OF_SIGHT
  return { left, top, width, height }
}

const OUT_OF_SIGHT: CellRect = { left: 100, top: 100, width: 0, height: 0 }

export interface CellPopoverProps extends ComponentProps<typeof PopoverContent> {
  readonly at: CellRect
  readonly onClose: () => void
}

/** Something about a cell, below it. The grid keeps the focus, so its keys go on working. */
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
