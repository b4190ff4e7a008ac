import { useMemo } from 'react'
import { maskValue } from '../../../shared/masking/mask-value'
import { maskWithin } from '../../../shared/masking/mask-within'
import type { SensitiveKind } from '../../../shared/masking/sensitive-name'
import type { CellText } from '../../grid/cell-display'
import { detectMaskedColumns } from '../../store/presentation/detect-masked-columns'
import { usePresentation } from '../../store/presentation/presentation-config'
import { isRevealed, revealKey, useReveal } from '../../store/presentation/use-reveal'
import { isDocumentText } from '../../store/presentation/use-text-masking'
import type { DetailsRow } from './details-row'

/** Documents do not decide whether their column is masked: each of their parts is masked by itself. */
const judged = (value: unknown) => (isDocumentText(value) ? null : value)

export interface DetailsMasking {
  isHidden(col: number): boolean
  /** What an audience may see of the column's value. */
  show(col: number, text: CellText): CellText
  /** Shows the value here and in the grid. */
  reveal(col: number): void
}

export function useDetailsMasking(row: DetailsRow | null): DetailsMasking {
  const { active, style, rules } = usePresentation()
  const revealed = useReveal((reveal) => reveal.revealed)
  return useMemo(() => {
    const place = row?.resultRowIndex ?? -1 - (row?.rowNumber ?? 0)
    const keyOf = (col: number) => revealKey(row?.tabId ?? '', place, col)
    // The grid reports which columns it masks. For rows of other screens, this is decided here.
    const masks =
      row && active && !row.maskedColumns
        ? new Map(
            [...detectMaskedColumns(row.columns, [row.row.map(judged)], rules)].map(
              ([col, { kind }]) => [col, kind],
            ),
          )
        : row?.maskedColumns

    function isHidden(col: number): boolean {
      if (!active || !row || !masks?.has(col)) return false
      // What the user has just typed is no secret to those who watched.
      const isNew = row.isNew && !row.copiedColumns?.has(col)
      const isTyped = isNew || row.staged.has(row.columns[col]?.name ?? '')
      return !isTyped && !isRevealed(revealed, keyOf(col))
    }

    return {
      isHidden,
      show(col, text) {
        const kind = (masks?.get(col) ?? 'custom') as SensitiveKind
        if (isHidden(col)) return maskValue(text, kind, style)
        const mayHoldNames = active && row && !row.maskedColumns && !masks?.has(col)
        return mayHoldNames && text ? String(maskWithin(text, { style, rules })) : text
      },
      reveal: (col) => useReveal.getState().reveal(keyOf(col)),
    }
  }, [row, active, style, rules, revealed])
}
