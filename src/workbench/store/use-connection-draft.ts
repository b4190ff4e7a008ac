// A link, a pasted address or a file may fill in the connection form for a connection that does not exist
// yet. Its id tells it from a saved one.

import { create } from 'zustand'

interface ConnectionDraft {
  readonly draftId: string | null
  setDraft(id: string | null): void
}

export const useConnectionDraft = create<ConnectionDraft>()((set) => ({
  draftId: null,
  setDraft: (draftId) => set({ draftId }),
}))
