// Whether the message box is to take the focus: when the user calls the assistant, but not when an answer or a
// proposal opens it while they type elsewhere.

import { create } from 'zustand'

export const useComposerFocus = create(() => ({ isWanted: false }))

export function focusComposer(): void {
  useComposerFocus.setState({ isWanted: true })
}
