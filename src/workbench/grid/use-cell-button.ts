import { createElement, useMemo, type ReactNode } from 'react'
import type { WorkbenchTab } from '../store/tabs/workbench-tab'
import { cellTextOf } from './cell-display'
import { isTypedCell, type DisplayRow } from './display-rows'
import type { GridMasking } from './grid-masking'
import { RevealButton } from './reveal-button'
import type { PlacedColumn } from './visible-columns'

/** Gives a cell its button, and most cells none. */
export type CellButton = (row: DisplayRow, column: PlacedColumn) => ReactNode

/**
 * The place for the small buttons at the right end of a cell, which reveal a masked value or open the
 * referenced row. Give the same function again while nothing changed, or every row is drawn anew.
 */
export function useCellButton(_tab: WorkbenchTab, masking: GridMasking): CellButton | undefined {
  return useMemo(() => {
    if (masking.masked.size === 0) return undefined
    return (row, { col, originalIndex }) => {
      if (isTypedCell(row, originalIndex) || !masking.isHidden(row.originalIndex, originalIndex))
        return undefined
      if (!cellTextOf(row, originalIndex)) return undefined
      const onReveal = () => masking.reveal(row.originalIndex, originalIndex)
      return createElement(RevealButton, { column: col.name, onReveal })
    }
  }, [masking])
}
