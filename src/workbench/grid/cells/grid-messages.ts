// Keeps the message below a grid's rows, which reports the last change. It is kept outside the grid, because
// menus and dialogs that change cells set it too.

import { create } from 'zustand'
import type { PendingEdit } from '../../store/session/pending-edit'
import type { CellText } from '../cell-display'

export interface GridMessage {
  readonly tabId: string
  readonly kind: 'error' | 'note' | 'locked'
  readonly text: string
  readonly undo?: BulkUndo
}

/** The staged edits of the tab around the change that the message reports. */
export interface BulkUndo {
  readonly before: readonly PendingEdit[]
  readonly after: readonly PendingEdit[]
}

export const useGridMessage = create<{ readonly message: GridMessage | null }>(() => ({
  message: null,
}))

export function showGridError(tabId: string, text: string): void {
  useGridMessage.setState({ message: { tabId, kind: 'error', text } })
}

/** Shows what was typed and why it could not be staged, so that it is not lost. */
export function showNotStaged(tabId: string, why: string, typed: CellText): void {
  showGridError(tabId, `${why} — not staged: ${typed ?? 'NULL'}`)
}

export const ROW_DELETED = 'this row was deleted while you were typing'

export function showGridNote(tabId: string, text: string, undo?: BulkUndo): void {
  useGridMessage.setState({ message: { tabId, kind: 'note', text, ...(undo && { undo }) } })
}

/** Says that editing is locked, after the user tried to change a cell. */
export function showGridLock(tabId: string): void {
  useGridMessage.setState({ message: { tabId, kind: 'locked', text: 'Editing is locked' } })
}

/** Removes the message. `onlyError` leaves a note: it disappears by itself, an error only with the next change. */
export function clearGridMessage({ onlyError = false } = {}): void {
  const { message } = useGridMessage.getState()
  if (message && (!onlyError || message.kind === 'error')) {
    useGridMessage.setState({ message: null })
  }
}
