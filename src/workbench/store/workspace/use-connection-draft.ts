// Which new connection did a link, a pasted address or a file fill into the form, and does the form hold
// unsaved input? Nothing may take the place of such input before the user has agreed.

import { create } from 'zustand'
import type { Session } from '../session/session'

interface ConnectionDraft {
  readonly draftId: string | null
  readonly isFormChanged: boolean // the form holds what was typed and not saved
  setDraft(id: string | null): void
}

export const useConnectionDraft = create<ConnectionDraft>()((set) => ({
  draftId: null,
  isFormChanged: false,
  setDraft: (draftId) => set({ draftId }),
}))

/** Whether the form holds unsaved input, also while the settings lie over it for a moment. */
export function isFormFilledIn({ dialogOpen }: Pick<Session, 'dialogOpen'>): boolean {
  return dialogOpen && useConnectionDraft.getState().isFormChanged
}
