// What the last change in a grid came to: the sentence below its rows. Kept outside the grid, because the
// menus and dialogs that change its cells are parts of their own.

import { create } from 'zustand'

export interface GridMessage {
  readonly tabId: string
  readonly kind: 'error' | 'note' | 'locked'
  readonly text: string
}

export const useGridMessage = create<{ readonly message: GridMessage | null }>(() => ({
  message: null,
}))

export function showGridError(tabId: string, text: string): void {
  useGridMessage.setState({ message: { tabId, kind: 'error', text } })
}

export function showGridNote(tabId: string, text: string): void {
  useGridMessage.setState({ message: { tabId, kind: 'note', text } })
}

/** The user tried to change a cell, and may once editing is unlocked. */
export function showGridLock(tabId: string): void {
  useGridMessage.setState({ message: { tabId, kind: 'locked', text: 'Editing is locked' } })
}

/** Of an error alone, when it says so: the next change answers it, while a note stays for its time. */
export function clearGridMessage({ onlyError = false } = {}): void {
  const { message } = useGridMessage.getState()
  if (message && (!onlyError || message.kind === 'error')) {
    useGridMessage.setState({ message: null })
  }
}
