// What presentation mode hides in a grid. The grid asks here for every text that it shows, copies or searches.

import { useLayoutEffect, useMemo } from 'react'
import { maskValue } from '../../shared/masking/mask-value'
import type { MaskedColumns } from '../../shared/masking/masked-columns'
import type { QueryResult, Row } from '../../shared/results/query-result'
import { detectMaskedColumns, NO_MASKS } from '../store/presentation/detect-masked-columns'
import { usePresentation } from '../store/presentation/presentation-config'
import { isRevealed, revealKey, useReveal } from '../store/presentation/use-reveal'
import { cellToText } from '../store/tables/cell-to-text'
import type { CellText } from './cell-display'

export interface GridMasking {
  readonly active: boolean
  readonly masked: MaskedColumns
  readonly isHidden: (resultRow: number, col: number) => boolean
  readonly show: (text: CellText, resultRow: number, col: number) => CellText
  readonly maskRow: (row: Row, resultRow: number) => Row
  readonly reveal: (resultRow: number, col: number) => void
}

export function useGridMasking(tabId: string, result: QueryResult): GridMasking {
  const { columns, rows, places = rows } = result
  const { active, style, rules } = usePresentation()
  const revealed = useReveal((reveal) => reveal.revealed)
  const masked = useMemo(
    () => (active ? detectMaskedColumns(columns, rows, rules) : NO_MASKS),
    [active, columns, rows, rules],
  )
  // Revealed cells are remembered by their place, where the next rows have other values.
  useLayoutEffect(() => () => useReveal.getState().clear(tabId), [tabId, places])

  return useMemo(() => {
    const isHidden: GridMasking['isHidden'] = (resultRow, col) =>
      masked.has(col) && !isRevealed(revealed, revealKey(tabId, resultRow, col))
    const show: GridMasking['show'] = (text, resultRow, col) => {
      const mask = masked.get(col)
      return mask && isHidden(resultRow, col) ? maskValue(text, mask.kind, style) : text
    }
    return {
      active,
      masked,
      isHidden,
      show,
      maskRow: (row, resultRow) =>
        masked.size === 0
          ? row
          : row.map((value, col) =>
              value !== null && value !== undefined && isHidden(resultRow, col)
                ? show(cellToText(value), resultRow, col)
                : value,
            ),
      reveal: (resultRow, col) => useReveal.getState().reveal(revealKey(tabId, resultRow, col)),
    }
  }, [tabId, active, style, masked, revealed])
}
