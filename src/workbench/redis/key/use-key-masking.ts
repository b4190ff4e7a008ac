// What does presentation mode hide of a key? A value that is revealed here is revealed in the details panel too, and
// the other way round: both name it by its row and column in that panel.

import { useLayoutEffect, useMemo } from 'react'
import { isRevealed, revealKey, useReveal } from '../../store/presentation/use-reveal'
import { useTextMasking } from '../../store/presentation/use-text-masking'

/** The place of a value that is no collection, among the facts in the details panel. */
export const VALUE_ROW = 0
export const VALUE_COLUMN = 6

export interface KeyMasking {
  /** Returns what an audience may see of the value at this place. Its name tells whether it is sensitive. */
  show(row: number, column: number, name: string, text: string): string
  /** Shows the value at this place for a moment. */
  reveal(row: number, column: number): void
}

export function useKeyMasking(tabId: string, loadedAt: number): KeyMasking {
  const mask = useTextMasking()
  const revealed = useReveal((reveal) => reveal.revealed)
  // Revealed values are remembered by their place, which may hold another value after the key was read again.
  useLayoutEffect(() => () => useReveal.getState().clear(tabId), [tabId, loadedAt])
  return useMemo(() => {
    const keyOf = (row: number, column: number) => revealKey(tabId, -2 - row, column)
    return {
      show: (row, column, name, text) =>
        isRevealed(revealed, keyOf(row, column)) ? text : mask(name, text),
      reveal: (row, column) => useReveal.getState().reveal(keyOf(row, column)),
    }
  }, [tabId, mask, revealed])
}
