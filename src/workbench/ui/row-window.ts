// Which rows of a long list are worth drawing: those in sight and a few around them.

export const ROW_HEIGHT_PX = 24
export const HEADER_HEIGHT_PX = 26
export const ROW_OVERSCAN = 20

export interface RowWindow {
  readonly start: number
  readonly end: number // excluded
  readonly topPadPx: number // what stands in for the rows before and after, so that the scroll bar is true
  readonly bottomPadPx: number
}

export function computeRowWindow(
  total: number,
  scrollTop: number,
  viewportHeight: number,
  rowHeight = ROW_HEIGHT_PX,
  overscan = ROW_OVERSCAN,
): RowWindow {
  if (total <= 0) return { start: 0, end: 0, topPadPx: 0, bottomPadPx: 0 }
  const first = Math.floor(Math.max(0, scrollTop) / rowHeight)
  const visible = Math.ceil(Math.max(rowHeight, viewportHeight) / rowHeight) + 1
  // A list that has just become shorter may still be scrolled past its new end.
  const start = Math.min(Math.max(0, first - overscan), total)
  const end = Math.min(total, first + visible + overscan)
  return {
    start,
    end,
    topPadPx: start * rowHeight,
    bottomPadPx: (total - end) * rowHeight,
  }
}
