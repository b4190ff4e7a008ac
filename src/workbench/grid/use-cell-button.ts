import type { ReactNode } from 'react'
import type { WorkbenchTab } from '../store/workbench-tab'
import type { DisplayRow } from './display-rows'
import type { GridMasking } from './grid-masking'
import type { PlacedColumn } from './visible-columns'

/** Gives a cell its button, and most cells none. */
export type CellButton = (row: DisplayRow, column: PlacedColumn) => ReactNode

/**
 * The place for the small buttons at the right end of a cell, which reveal a masked value or open the
 * referenced row. Give the same function again while nothing changed, or every row is drawn anew.
 */
export function useCellButton(_tab: WorkbenchTab, _masking: GridMasking): CellButton | undefined {
  return undefined
}
