import { create } from 'zustand'
import type { SnippetDraft } from './snippet-list'

export interface SnippetEditor {
  draft: SnippetDraft | null // what the dialog starts from; null while it is closed
  open(draft: SnippetDraft): void
  close(): void
}

export const useSnippetEditor = create<SnippetEditor>()((set) => ({
  draft: null,
  open: (draft) => set({ draft: { ...draft } }), // the same snippet again is a new opening
  close: () => set({ draft: null }),
}))
