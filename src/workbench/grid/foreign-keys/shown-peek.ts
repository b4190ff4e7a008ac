// The row that is shown beside a key's cell, or is about to be: the pointer only passes over most of them.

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

/** The pointer rests on a key. */
export function openPeekSoon(target: PeekTarget): void {
  clearTimeout(timer)
  timer = setTimeout(() => openPeek(target), OPEN_MS)
}

/** The pointer left the key, or the row beside it. */
export function closePeekSoon(): void {
  clearTimeout(timer)
  if (usePeekTarget.getState().target?.pinned) return
  timer = setTimeout(closePeek, CLOSE_MS)
}

/** The pointer came into the row in time. */
export function keepPeek(): void {
  clearTimeout(timer)
}
