// Which cell do Tab and Shift+Tab go to? They move in reading order, and from the last cell to the first.
// Columns are positions among the visible ones.

import { clamp } from '../base/clamp'

export interface VisibleCell {
  readonly row: number
  readonly col: number
}

export function nextCell(
  current: VisibleCell,
  rows: number,
  cols: number,
): VisibleCell | undefined {
  return step(current, rows, cols, 1)
}

export function prevCell(
  current: VisibleCell,
  rows: number,
  cols: number,
): VisibleCell | undefined {
  return step(current, rows, cols, -1)
}

function step({ row, col }: VisibleCell, rows: number, cols: number, by: 1 | -1) {
  if (rows <= 0 || cols <= 0) return undefined
  const count = rows * cols
  const place = clamp(row, 0, rows - 1) * cols + clamp(col, 0, cols - 1)
  const next = (place + by + count) % count
  return { row: Math.floor(next / cols), col: next % cols }
}
