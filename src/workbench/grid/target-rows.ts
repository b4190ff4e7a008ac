// The rows that an action on rows applies to.

import { isThere, type DisplayRow } from './display-rows'
import type { GridModel } from './grid-model'

/** The rows that an action applies to. Those that are gone take none. */
export function targetRows(
  grid: Pick<GridModel, 'rows' | 'tab' | 'range' | 'anchor'>,
  clickedRow?: number,
): DisplayRow[] {
  return chosenRows(grid, clickedRow).filter(isThere)
}

/** With a menu open on a row that is not among the ticked ones, that row is meant and nothing else. */
function chosenRows(
  { rows, tab, range, anchor }: Pick<GridModel, 'rows' | 'tab' | 'range' | 'anchor'>,
  clickedRow?: number,
): DisplayRow[] {
  const clicked = clickedRow === undefined ? undefined : rows[clickedRow]
  const isTicked = ({ originalIndex }: DisplayRow) => tab.selectedRows.has(originalIndex)
  const ticked = rows.filter(isTicked)
  if (ticked.length > 0 && (!clicked || isTicked(clicked))) return ticked
  if (range && (clickedRow === undefined || (clickedRow >= range.r0 && clickedRow <= range.r1))) {
    return rows.slice(range.r0, range.r1 + 1)
  }
  const single = clicked ?? (anchor ? rows[anchor.row] : undefined)
  return single ? [single] : []
}
