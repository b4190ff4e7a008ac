// Which part of the grid is in sight, and so which rows and columns are drawn? The browser scrolls by itself;
// this hook only acts when another row or column comes near.

import { useLayoutEffect, useMemo, useRef, useState, type RefObject } from 'react'
import { computeColumnWindow, drawnColumns, type DrawnColumn } from './column-window'
import { computeRowWindow, ROW_HEIGHT_PX, ROW_OVERSCAN, type RowWindow } from '../ui/row-window'
import type { PlacedColumn } from './visible-columns'

export interface GridWindow extends RowWindow {
  readonly columns: readonly DrawnColumn[]
  readonly height: number // of the scroll area
  readonly width: number
  /** How many rows were jumped over. Subtracted from the index in a row's key, it lets new rows reuse old elements. */
  readonly leapt: number
}

// Rows are added and removed in steps of this size: the page is painted anew at every change.
const STEP_ROWS = 6
const STEP_PX = STEP_ROWS * ROW_HEIGHT_PX

export function useGridWindow(
  area: RefObject<HTMLElement | null>,
  rowCount: number,
  columns: readonly PlacedColumn[],
): GridWindow {
  const [view, setView] = useState({
    top: 0,
    left: 0,
    height: 400,
    width: 0, // measured before anything is painted
    isLeap: false,
    leapt: 0,
  })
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
      const top = Math.floor(scrollTop / STEP_PX) * STEP_PX
      setView((before) => {
        const height = clientHeight || before.height
        const width = clientWidth || before.width
        const how = { isTight: before.isLeap }
        const after = computeColumnWindow(placed.current, scrollLeft, width, how)
        const shown = computeColumnWindow(placed.current, before.left, before.width, how)
        const isSame =
          before.top === top &&
          before.height === height &&
          before.width === width &&
          after.start === shown.start &&
          after.end === shown.end
        if (isSame) return before
        const isLeap =
          Math.abs(top - before.top) > height || Math.abs(scrollLeft - before.left) > width
        const leapt = before.leapt + (isLeap ? (top - before.top) / ROW_HEIGHT_PX : 0)
        return { top, left: scrollLeft, height, width, isLeap, leapt }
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

  const { top, left, height, width, isLeap, leapt } = view
  const { start, end } = computeColumnWindow(columns, left, width, { isTight: isLeap })
  const drawn = useMemo(() => drawnColumns(columns, { start, end }), [columns, start, end])
  const overscan = isLeap ? LEAP_OVERSCAN : ROW_OVERSCAN
  const rows = computeRowWindow(rowCount, top, height, ROW_HEIGHT_PX, overscan)
  return { ...rows, columns: drawn, height, width, leapt }
}

// While the scroll bar is dragged, all rows are replaced at once. Then only the cells in sight are drawn, and
// their neighbours when the bar rests.
const LEAP_OVERSCAN = STEP_ROWS
const SETTLE_MS = 150
