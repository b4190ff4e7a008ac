// Copies the first row of the selected block into its other rows.

import type { CellText } from '../cell-display'
import { isTypedCell } from '../display-rows'
import type { GridModel } from '../grid-model'
import { errorText } from '../../../shared/errors/error-text'
import { exactTextAt } from './exact-text'
import { showGridError, showGridNote } from './grid-messages'
import { stageWrites, type CellWrite } from './stage-cells'

/**
 * Reads the first row of the block, plans the writes and stages them in one call. The bounds `r0`
 * to `r1` and `p0` to `p1` are inclusive positions as shown. Work continues with the `grid` passed
 * in, even if a newer one exists after the wait.
 */
export async function fillDown(grid: GridModel): Promise<void> {
  const { range, columns, tab } = grid
  if (!range || range.r1 === range.r0) {
    showGridNote(tab.id, 'Select two or more rows to fill down.')
    return
  }
  try {
    const top = grid.rows[range.r0]
    // Typed cells are exempt from masking.
    const isHidden = (col: number) =>
      top && !isTypedCell(top, col) && grid.masking.isHidden(top.originalIndex, col)
    if (
      columns.slice(range.p0, range.p1 + 1).some(({ originalIndex }) => isHidden(originalIndex))
    ) {
      throw new Error('a cell is masked in presentation mode — reveal it before copying it')
    }
    // If one read fails, `Promise.all` rejects and nothing is staged, so a block is never filled
    // from half a row.
    const sources = await Promise.all(
      columns.slice(range.p0, range.p1 + 1).map(async ({ originalIndex: col }) => ({
        col,
        value: await exactTextAt(grid, { row: range.r0, col }),
      })),
    )
    stageWrites(grid, planFillDown(sources, range), { verb: 'Filled down' })
  } catch (error) {
    showGridError(tab.id, errorText(error))
  }
}

/** Lists the cells to write. A column that a new first row leaves to its default has nothing to copy. */
function planFillDown(
  sources: readonly { readonly col: number; readonly value: CellText }[],
  { r0, r1 }: { readonly r0: number; readonly r1: number },
): CellWrite[] {
  // With `r0` 2 and `r1` 4, each column yields writes for rows 3 and 4. A null is copied like a
  // value; only undefined is skipped.
  const writes: CellWrite[] = []
  for (const { col, value } of sources) {
    if (value === undefined) continue
    for (let row = r0 + 1; row <= r1; row++) writes.push({ row, col, value })
  }
  return writes
}
