// A link, a pasted address or a file may fill in the connection form for a connection that does not exist
// yet. Its id tells it from a saved one. Nothing may take the place of a form that the user is filling in
// before they have agreed.

import { create } from 'zustand'
import type { Session } from './session'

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

/** Also while the settings lie over it for a moment. */
export function isFormFilledIn({ dialogOpen }: Pick<Session, 'dialogOpen'>): boolean {
  return dialogOpen && useConnectionDraft.getState().isFormChanged
}
