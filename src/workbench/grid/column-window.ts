// Which columns are worth drawing: those in sight, one or two beside them, and the pinned ones, which are
// always in sight.

import type { PlacedColumn } from './visible-columns'

const OVERSCAN_PX = 240
const STEP = 4 // columns are added and removed in steps, since each change draws all rows anew

export interface Placed {
  readonly left: number
  readonly width: number
  readonly pinnedAt: number | undefined // its place while the other columns scroll; undefined when it is not pinned
}

export interface ColumnWindow {
  readonly start: number
  readonly end: number // excluded
}

export function computeColumnWindow(
  columns: readonly Placed[],
  scrollLeft: number,
  viewportWidth: number,
  { isTight = false } = {}, // only those in sight
): ColumnWindow {
  const [overscan, step] = isTight ? [0, 1] : [OVERSCAN_PX, STEP]
  const first = firstEndingAfter(columns, Math.max(0, scrollLeft - overscan))
  const last = firstEndingAfter(columns, scrollLeft + viewportWidth + overscan)
  return {
    start: first - (first % step),
    end: Math.min(columns.length, last - (last % step) + step),
  }
}

export type Drawn<Column extends Placed> = Column & {
  readonly gap: number // the room of the columns before it that are not drawn
}

export type DrawnColumn = Drawn<PlacedColumn>

export function drawnColumns<Column extends Placed>(
  columns: readonly Column[],
  { start, end }: ColumnWindow,
): Drawn<Column>[] {
  const before = columns.slice(0, start).filter(isPinned)
  const after = columns.slice(end).filter(isPinned)
  let edge: number | undefined
  return [...before, ...columns.slice(start, end), ...after].map((column) => {
    const gap = column.left - (edge ?? columns[0]!.left)
    edge = column.left + column.width
    return { ...column, gap }
  })
}

function isPinned({ pinnedAt }: Placed): boolean {
  return pinnedAt !== undefined
}

function firstEndingAfter(columns: readonly Placed[], left: number): number {
  let [low, high] = [0, columns.length]
  while (low < high) {
    const middle = (low + high) >> 1
    const { left: start, width } = columns[middle]!
    if (start + width <= left) low = middle + 1
    else high = middle
  }
  return low
}
