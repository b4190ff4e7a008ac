// Which rows of a long list are in sight? Only those and a few around them are in the page, so a list of
// a hundred thousand opens and scrolls like a short one. All rows have the same height.

import { useCallback, useEffect, useLayoutEffect, useState, type RefObject } from 'react'
import { computeRowWindow, ROW_HEIGHT_PX, type RowWindow } from './row-window'

export interface RowWindowOptions {
  readonly rowHeightPx?: number
  readonly overscan?: number // rows to spare above and below those in sight
  readonly headerPx?: number // of a sticky header, or of the padding above the first row
  readonly focusedRow?: number | null // comes into view whenever it changes
  /**
   * The element that scrolls the list together with what stands around it; null until it exists. If
   * absent, the area itself scrolls.
   */
  readonly page?: HTMLElement | null | undefined
}

export interface ScrolledRows extends RowWindow {
  /** How far the area is scrolled to the side, for lists that leave out columns as well. */
  readonly left: number
  readonly width: number
  /** Scrolls a row into view, and no further than it must. */
  scrollToRow(index: number): void
}

/** `area` is the element that holds the rows and scrolls. It must be there from the first render on. */
export function useRowWindow(
  area: RefObject<HTMLElement | null>,
  rowCount: number,
  {
    rowHeightPx = ROW_HEIGHT_PX,
    overscan = 12,
    headerPx = 0,
    focusedRow = null,
    page,
  }: RowWindowOptions = {},
): ScrolledRows {
  // The list is drawn anew at every step, not at every pixel; the spare rows and columns cover a step.
  const stepPx = rowHeightPx * Math.max(1, Math.floor(overscan / 3))
  const { top, left, height, width } = useScrolledPart(area, page, stepPx)

  const scrollToRow = useCallback(
    (index: number) => {
      const element = page === undefined ? area.current : page
      if (!element) return
      const top = placeIn(page, area.current) + index * rowHeightPx
      const bottom = headerPx + top + rowHeightPx
      if (top < element.scrollTop) element.scrollTop = top
      else if (bottom > element.scrollTop + element.clientHeight) {
        element.scrollTop = bottom - element.clientHeight
      }
    },
    [area, page, rowHeightPx, headerPx],
  )

  useEffect(() => {
    if (focusedRow !== null) scrollToRow(focusedRow)
  }, [focusedRow, scrollToRow])

  const rows = computeRowWindow(rowCount, top, height, rowHeightPx, overscan)
  return { ...rows, left, width, scrollToRow }
}

/** How far below the beginning of the page the list begins. */
function placeIn(page: RowWindowOptions['page'], list: HTMLElement | null): number {
  if (!page || !list) return 0
  return list.getBoundingClientRect().top - page.getBoundingClientRect().top + page.scrollTop
}

function useScrolledPart(
  area: RefObject<HTMLElement | null>,
  page: RowWindowOptions['page'],
  stepPx: number,
) {
  const [part, setPart] = useState({ top: 0, left: 0, height: 0, width: 0 })
  useLayoutEffect(() => {
    const element = page === undefined ? area.current : page
    if (!element) return
    const measure = () => {
      const { scrollLeft, clientHeight: height, clientWidth: width } = element
      if (height === 0) return // hidden: it will come back as it was
      const scrollTop = Math.max(0, element.scrollTop - placeIn(page, area.current))
      const top = scrollTop - (scrollTop % stepPx)
      const left = scrollLeft - (scrollLeft % stepPx)
      setPart((before) =>
        before.top === top &&
        before.left === left &&
        before.height === height &&
        before.width === width
          ? before
          : { top, left, height, width },
      )
    }
    measure() // before anything is painted
    const sizes = new ResizeObserver(measure)
    sizes.observe(element)
    element.addEventListener('scroll', measure, { passive: true })
    return () => {
      sizes.disconnect()
      element.removeEventListener('scroll', measure)
    }
  }, [area, page, stepPx])
  return part
}
