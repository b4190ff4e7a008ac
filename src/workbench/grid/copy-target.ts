// Which rows and columns does a copy take? Ticked rows count before a selected block.

import type { SelectionRange } from './selection-range'

export interface CopyTarget {
  readonly rows: 'checked' | { readonly r0: number; readonly r1: number }
  readonly cols: readonly number[] // in the result
}

export function copyTarget({
  checkedRows,
  range,
  anchorRow,
  visibleCols,
}: {
  readonly checkedRows: boolean
  readonly range: SelectionRange | null
  readonly anchorRow: number | null
  readonly visibleCols: readonly number[]
}): CopyTarget | undefined {
  if (checkedRows) return { rows: 'checked', cols: visibleCols }
  if (range) {
    const { r0, r1, p0, p1 } = range
    return { rows: { r0, r1 }, cols: visibleCols.slice(p0, p1 + 1) }
  }
  if (anchorRow === null) return undefined
  return { rows: { r0: anchorRow, r1: anchorRow }, cols: visibleCols }
}
