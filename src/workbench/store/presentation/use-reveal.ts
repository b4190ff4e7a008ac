// The masked cells that show their value for a moment, in the grid and in the details panel alike.

import { create } from 'zustand'

export const REVEAL_MS = 10_000

export interface RevealStore {
  readonly revealed: Readonly<Record<string, number>> // until when, by `revealKey`
  reveal(key: string, durationMs?: number): void
  hide(key: string): void
  /** Hides the cells of one tab again, or of all tabs. */
  clear(tabId?: string): void
}

const timers = new Map<string, ReturnType<typeof setTimeout>>()

export const useReveal = create<RevealStore>()((set, get) => ({
  revealed: {},
  reveal(key, durationMs = REVEAL_MS) {
    clearTimeout(timers.get(key))
    timers.set(
      key,
      setTimeout(() => get().hide(key), durationMs),
    )
    set(({ revealed }) => ({ revealed: { ...revealed, [key]: Date.now() + durationMs } }))
  },
  hide(key) {
    clearTimeout(timers.get(key))
    timers.delete(key)
    if (!(key in get().revealed)) return
    set(({ revealed: { [key]: _, ...others } }) => ({ revealed: others }))
  },
  clear(tabId) {
    const prefix = tabId === undefined ? '' : revealKeyPrefix(tabId)
    for (const key of Object.keys(get().revealed)) if (key.startsWith(prefix)) get().hide(key)
  },
}))

/**
 * Identifies a cell by its row's place in the result, so that the same value stays revealed when the rows are sorted.
 */
export function revealKey(tabId: string, resultRow: number, col: number): string {
  return `${revealKeyPrefix(tabId)}${resultRow}:${col}`
}

export function isRevealed(revealed: RevealStore['revealed'], key: string): boolean {
  return (revealed[key] ?? 0) > Date.now()
}

function revealKeyPrefix(tabId: string): string {
  return `${tabId}:`
}
