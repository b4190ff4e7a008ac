// The cells that finding and replacing goes through, with the texts from which their changes start.

import type { CellText } from '../cell-display'
import type { GridModel } from '../grid-model'
import type { GridCell } from '../selection-range'

export interface SearchedCells {
  readonly cells: readonly GridCell[]
  readonly texts: readonly CellText[]
}

export function searchedCells(
  { rows, textAt }: Pick<GridModel, 'rows' | 'textAt'>,
  cols: readonly number[],
): SearchedCells {
  const cells: GridCell[] = []
  for (const [row, { status }] of rows.entries()) {
    if (status === 'deleted' || status === 'gone') continue
    for (const col of cols) cells.push({ row, col })
  }
  return { cells, texts: cells.map(({ row, col }) => textAt(row, col)) }
}
