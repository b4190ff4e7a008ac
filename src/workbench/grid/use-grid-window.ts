// The part of the grid that is in sight, and so which rows and columns are drawn. Scrolling moves the page
// without asking anyone; it is only told here when another row or column comes near.

import { useLayoutEffect, useMemo, useRef, useState, type RefObject } from 'react'
import { computeColumnWindow, drawnColumns, type DrawnColumn } from './column-window'
import { computeRowWindow, ROW_HEIGHT_PX, ROW_OVERSCAN, type RowWindow } from './row-window'
import type { PlacedColumn } from './visible-columns'

export interface GridWindow extends RowWindow {
  readonly columns: readonly DrawnColumn[]
  readonly height: number // of the scroll area
}

// Rows that come and go together: the page is painted anew at every change, and there are rows to spare.
const STEP_ROWS = 6

export function useGridWindow(
  area: RefObject<HTMLElement | null>,
  rowCount: number,
  columns: readonly PlacedColumn[],
): GridWindow {
  const [view, setView] = useState({ top: 0, left: 0, height: 400, width: 1_600, isLeap: false })
  const placed = useRef(columns)
  useLayoutEffect(() => {
    placed.current = columns
  }, [columns])

  useLayoutEffect(() => {
    const element = area.current
    if (!element) return
    let settle: ReturnType<typeof setTimeout> | undefined
    const look = () => {
      const { scrollTop, scrollLeft, clientHeight, clientWidth } = element
      const top = scrollTop - (scrollTop % (STEP_ROWS * ROW_HEIGHT_PX))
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
        if (isSame) return before
        const isLeap =
          Math.abs(top - before.top) > height || Math.abs(scrollLeft - before.left) > width
        return { top, left: scrollLeft, height, width, isLeap }
      })
      clearTimeout(settle)
      settle = setTimeout(
        () => setView((now) => (now.isLeap ? { ...now, isLeap: false } : now)),
        SETTLE_MS,
      )
    }
    const sizes = new ResizeObserver(look)
    look()
    sizes.observe(element)
    element.addEventListener('scroll', look, { passive: true })
    return () => {
      clearTimeout(settle)
      sizes.disconnect()
      element.removeEventListener('scroll', look)
    }
  }, [area])

  const { top, left, height, width, isLeap } = view
  const { start, end } = computeColumnWindow(columns, left, width)
  const drawn = useMemo(() => drawnColumns(columns, { start, end }), [columns, start, end])
  const overscan = isLeap ? LEAP_OVERSCAN : ROW_OVERSCAN
  const rows = computeRowWindow(rowCount, top, height, ROW_HEIGHT_PX, overscan)
  return { ...rows, columns: drawn, height }
}

// Whoever drags the scroll bar sees every row replaced at once. Then only those in sight are drawn, and
// their neighbours when the bar rests.
const LEAP_OVERSCAN = STEP_ROWS
const SETTLE_MS = 150
