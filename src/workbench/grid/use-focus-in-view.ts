// Keeps the cell that the keyboard moves in sight, beside the header and the pinned columns.

import { useEffect, useRef, type RefObject } from 'react'
import { HEADER_HEIGHT_PX, ROW_HEIGHT_PX } from './row-window'
import type { GridCell } from './selection-range'
import { GUTTER_WIDTH_PX, pinnedWidth, type PlacedColumn } from './visible-columns'

export function useFocusInView(
  area: RefObject<HTMLElement | null>,
  cell: GridCell | null,
  columns: readonly PlacedColumn[],
): void {
  const { row, col } = cell ?? {}
  const covered = GUTTER_WIDTH_PX + pinnedWidth(columns)
  const placed = useRef(columns)
  useEffect(() => {
    placed.current = columns
  }, [columns])

  useEffect(() => {
    const element = area.current
    if (!element || row === undefined) return
    const { scrollTop, scrollLeft, clientHeight, clientWidth } = element
    const top = HEADER_HEIGHT_PX + row * ROW_HEIGHT_PX
    if (top < scrollTop + HEADER_HEIGHT_PX) element.scrollTop = top - HEADER_HEIGHT_PX
    else if (top + ROW_HEIGHT_PX > scrollTop + clientHeight) {
      element.scrollTop = top + ROW_HEIGHT_PX - clientHeight
    }
    const column = placed.current.find(({ originalIndex }) => originalIndex === col)
    if (!column || column.pinnedAt !== undefined) return
    const { left, width } = column
    // A column wider than the room for it shows its beginning.
    if (left < scrollLeft + covered || width > clientWidth - covered) {
      element.scrollLeft = left - covered
    } else if (left + width > scrollLeft + clientWidth) {
      element.scrollLeft = left + width - clientWidth
    }
  }, [area, row, col, covered])
}
