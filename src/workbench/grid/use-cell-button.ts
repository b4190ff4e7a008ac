import { createElement, useMemo, type ReactNode } from 'react'
import { cellTextOf } from './cell-display'
import { isTypedCell, type DisplayRow } from './display-rows'
import type { GridMasking } from './grid-masking'
import { RevealButton } from './reveal-button'
import type { PlacedColumn } from './visible-columns'

/** Returns the button that a cell shows at its right end; most cells have none. */
export type CellButton = (row: DisplayRow, column: PlacedColumn) => ReactNode

/**
 * Returns what draws the buttons that reveal masked values. It stays the same function while nothing has
 * changed, since a new one draws every row anew.
 */
export function useCellButton(masking: GridMasking): CellButton | undefined {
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
