// Keeps the cell that the keyboard moves in sight, beside the header and the pinned columns.

import { useEffect, useRef, type RefObject } from 'react'
import { HEADER_HEIGHT_PX, ROW_HEIGHT_PX } from '../ui/row-window'
import type { GridCell } from './selection-range'
import { GUTTER_WIDTH_PX, pinnedWidth, type PlacedColumn } from './visible-columns'

export function useFocusInView(
  area: RefObject<HTMLElement | null>,
  cell: GridCell | null,
  columns: readonly PlacedColumn[],
): void {
  const { row, col } = cell ?? {}
  const placed = useRef(columns)
  const shown = useRef(cell) // so that a grid that is shown again stays where `useScrollMemory` has put it
  useEffect(() => {
    placed.current = columns
  }, [columns])

  useEffect(() => {
    const element = area.current
    const isSame = shown.current?.row === row && shown.current?.col === col
    shown.current = row === undefined || col === undefined ? null : { row, col }
    if (!element || isSame || row === undefined) return
    showCell(element, { row, col: col! }, placed.current)
  }, [area, row, col])
}

/** Scrolls no further than it must. */
export function showCell(
  element: HTMLElement,
  { row, col }: GridCell,
  columns: readonly PlacedColumn[],
): void {
  const { scrollTop, scrollLeft, clientHeight, clientWidth } = element
  const top = HEADER_HEIGHT_PX + row * ROW_HEIGHT_PX
  if (top < scrollTop + HEADER_HEIGHT_PX) element.scrollTop = top - HEADER_HEIGHT_PX
  else if (top + ROW_HEIGHT_PX > scrollTop + clientHeight) {
    element.scrollTop = top + ROW_HEIGHT_PX - clientHeight
  }
  const column = columns.find(({ originalIndex }) => originalIndex === col)
  if (!column || column.pinnedAt !== undefined) return
  const covered = GUTTER_WIDTH_PX + pinnedWidth(columns)
  const { left, width } = column
  const right = left + width
  if (left < scrollLeft + covered) element.scrollLeft = left - covered
  else if (right > scrollLeft + clientWidth) {
    // A column that is wider than the grid shows its beginning.
    element.scrollLeft = Math.min(left - covered, right - clientWidth)
  }
}
