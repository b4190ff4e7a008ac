// Which referenced row is shown beside a cell? It opens after a pause, since the pointer only passes over most cells.

import { create } from 'zustand'
import type { CellRect } from '../inspection/cell-popover'
import type { ForeignKeyGroup } from './foreign-key-group'
import type { FkLookup } from './key-lookup'

export interface PeekTarget {
  readonly tabId: string
  readonly anchorRect: CellRect
  readonly key: ForeignKeyGroup
  readonly lookup: FkLookup
  readonly pinned: boolean // stays when the pointer leaves
}

export const usePeekTarget = create<{ readonly target: PeekTarget | null }>(() => ({
  target: null,
}))

const OPEN_MS = 450
const CLOSE_MS = 250
let timer: ReturnType<typeof setTimeout> | undefined

export function openPeek(target: PeekTarget): void {
  clearTimeout(timer)
  usePeekTarget.setState({ target })
}

export function closePeek(): void {
  clearTimeout(timer)
  usePeekTarget.setState({ target: null })
}

/** Shows the row if the pointer rests on the key for a moment. */
export function openPeekSoon(target: PeekTarget): void {
  clearTimeout(timer)
  timer = setTimeout(() => openPeek(target), OPEN_MS)
}

/** Closes the row a moment after the pointer has left the key or the row itself. */
export function closePeekSoon(): void {
  clearTimeout(timer)
  if (usePeekTarget.getState().target?.pinned) return
  timer = setTimeout(closePeek, CLOSE_MS)
}

/** Keeps the row open, because the pointer has reached it. */
export function keepPeek(): void {
  clearTimeout(timer)
}
