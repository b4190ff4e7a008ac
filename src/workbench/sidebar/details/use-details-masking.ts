import { useMemo } from 'react'
import { maskValue } from '../../../shared/masking/mask-value'
import type { SensitiveKind } from '../../../shared/masking/sensitive-name'
import type { CellText } from '../../grid/cell-display'
import { usePresentation } from '../../store/presentation/presentation-config'
import { isRevealed, revealKey, useReveal } from '../../store/presentation/use-reveal'
import type { DetailsRow } from './details-row'

export interface DetailsMasking {
  isHidden(col: number): boolean
  /** What an audience may see of the column's value. */
  show(col: number, text: CellText): CellText
  /** In the grid too. */
  reveal(col: number): void
}

export function useDetailsMasking(row: DetailsRow | null): DetailsMasking {
  const { active, style } = usePresentation()
  const revealed = useReveal((reveal) => reveal.revealed)
  return useMemo(() => {
    const keyOf = (col: number) => revealKey(row?.tabId ?? '', row?.resultRowIndex ?? -1, col)

    function isHidden(col: number): boolean {
      if (!active || !row?.maskedColumns?.has(col)) return false
      // What the user has just typed is no secret to those who watched.
      const isTyped = row.isNew || row.staged.has(row.columns[col]?.name ?? '')
      return !isTyped && !isRevealed(revealed, keyOf(col))
    }

    return {
      isHidden,
      show(col, text) {
        const kind = (row?.maskedColumns?.get(col) ?? 'custom') as SensitiveKind
        return isHidden(col) ? maskValue(text, kind, style) : text
      },
      reveal: (col) => useReveal.getState().reveal(keyOf(col)),
    }
  }, [row, active, style, revealed])
}
