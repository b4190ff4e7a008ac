// Which dialog that makes or fills a table is open. The tree and the palette open them; they are drawn with
// the application's other dialogs.

import { create } from 'zustand'
import type { ImportPickResult } from '../../../shared/imports/import-job'

export type StructureDialog =
  | { readonly kind: 'createTable'; readonly schema: string }
  | { readonly kind: 'createView'; readonly schema: string }
  | {
      readonly kind: 'import'
      readonly schema: string
      readonly table: string | null // null: a new one
      readonly file?: ImportPickResult // chosen before
      readonly newName?: string // for a new table
    }

interface StructureDialogs {
  readonly dialog: StructureDialog | null
  open(dialog: StructureDialog): void
  close(): void
}

export const useStructureDialogs = create<StructureDialogs>()((set) => ({
  dialog: null,
  open: (dialog) => set({ dialog }),
  close: () => set({ dialog: null }),
}))
