// Whether the migration check is open. The shell keeps the dialog mounted; commands open it here.

import { create } from 'zustand'

export interface MigrationDialogState {
  readonly open: boolean
  show(): void
  close(): void
}

export const useMigrationDialog = create<MigrationDialogState>()((set) => ({
  open: false,
  show: () => set({ open: true }),
  close: () => set({ open: false }),
}))
