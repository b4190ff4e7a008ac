// The part of the grid that is in sight, and so which rows and columns are drawn. Scrolling moves the page
// without asking anyone; it is only told here when another row or column comes near.

import { useLayoutEffect, useMemo, useRef, useState, type RefObject } from 'react'
import { computeColumnWindow, drawnColumns, type DrawnColumn } from './column-window'
import { computeRowWindow, ROW_HEIGHT_PX, type RowWindow } from './row-window'
import type { PlacedColumn } from './visible-columns'

export interface GridWindow extends RowWindow {
  readonly columns: readonly DrawnColumn[]
  readonly height: number // of the scroll area
}

export function useGridWindow(
  area: RefObject<HTMLElement | null>,
  rowCount: number,
  columns: readonly PlacedColumn[],
): GridWindow {
  const [view, setView] = useState({ top: 0, left: 0, height: 400, width: 1_600 })
  const placed = useRef(columns)
  useLayoutEffect(() => {
    placed.current = columns
  }, [columns])

  useLayoutEffect(() => {
    const element = area.current
    if (!element) return
    const look = () => {
      const { scrollTop, scrollLeft, clientHeight, clientWidth } = element
      const top = scrollTop - (scrollTop % ROW_HEIGHT_PX)
      setView((before) => {
        const height = clientHeight || before.height
        const width = clientWidth || before.width
        const after = computeColumnWindow(placed.current, scrollLeft, width)
        const shown = computeColumnWindow(placed.current, before.left, before.width)
        const isSame =
          before.top === top &&
          before.height === height &&
          after.start === shown.start &&
          after.end === shown.end
        return isSame ? before : { top, left: scrollLeft, height, width }
      })
    }
    const sizes = new ResizeObserver(look)
    look()
    sizes.observe(element)
    element.addEventListener('scroll', look, { passive: true })
    return () => {
      sizes.disconnect()
      element.removeEventListener('scroll', look)
    }
  }, [area])

  const { top, left, height, width } = view
  const { start, end } = computeColumnWindow(columns, left, width)
  const drawn = useMemo(() => drawnColumns(columns, { start, end }), [columns, start, end])
  return { ...computeRowWindow(rowCount, top, height), columns: drawn, height }
}
