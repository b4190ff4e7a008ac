// The selected block of the grid: a rectangle between two cells.

import type { VisibleColumn } from './visible-columns'

export interface GridCell {
  readonly row: number // among the rows shown
  readonly col: number // in the result
}

/** A block of cells, from row r0 to r1 and column p0 to p1 inclusive. Columns are positions among the visible ones. */
export interface SelectionRange {
  readonly r0: number
  readonly r1: number
  readonly p0: number
  readonly p1: number
}

export function rangeBetween(
  anchor: GridCell | null,
  end: GridCell | null,
  columns: readonly VisibleColumn[],
): SelectionRange | null {
  if (!anchor || !end) return null
  const from = positionOf(columns, anchor.col)
  const to = positionOf(columns, end.col)
  if (from < 0 || to < 0) return null
  return {
    r0: Math.min(anchor.row, end.row),
    r1: Math.max(anchor.row, end.row),
    p0: Math.min(from, to),
    p1: Math.max(from, to),
  }
}

/** Returns the column's position among the visible ones; -1 for a hidden column. */
export function positionOf(columns: readonly VisibleColumn[], col: number): number {
  return columns.findIndex(({ originalIndex }) => originalIndex === col)
}

export function isInRange(
  { r0, r1, p0, p1 }: SelectionRange,
  row: number,
  position: number,
): boolean {
  return row >= r0 && row <= r1 && position >= p0 && position <= p1
}

export function selectedCells(
  anchor: GridCell | null,
  range: SelectionRange | null,
  columns: readonly VisibleColumn[],
): GridCell[] {
  if (!anchor) return []
  if (!range) return [anchor]
  const cells: GridCell[] = []
  for (let row = range.r0; row <= range.r1; row++) {
    for (const { originalIndex: col } of columns.slice(range.p0, range.p1 + 1)) {
      cells.push({ row, col })
    }
  }
  return cells
}
