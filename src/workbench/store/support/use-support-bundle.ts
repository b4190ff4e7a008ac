// The support bundle that the user is looking through. What is shown is what will be saved, so all files are
// made again when the option changes.

import { create } from 'zustand'
import { errorText } from '../../../shared/errors/error-text'
import type { SupportPreview } from '../../../shared/support/support-bundle'
import { ipc } from '../../base/ipc'

export interface SupportBundleStore {
  readonly open: boolean
  readonly loading: boolean
  readonly saving: boolean
  readonly error: string | null
  readonly redactHostsAndUsers: boolean // stays as it is until Ketrel ends
  readonly preview: SupportPreview | null
  readonly selected: string | null // the name of a file
  readonly savedPath: string | null

  openDialog(): void
  close(): void
  setRedact(redactHostsAndUsers: boolean): void
  select(name: string): void
  save(): Promise<void>
}

let newestRequest = 0

export const useSupportBundle = create<SupportBundleStore>()((set, get) => {
  async function load(): Promise<void> {
    const request = ++newestRequest
    set({ loading: true, error: null })
    try {
      const { redactHostsAndUsers } = get()
      const preview = await ipc.support.preview({ redactHostsAndUsers })
      if (request !== newestRequest) return
      set(({ selected }) => ({
        preview,
        loading: false,
        selected:
          (preview.files.find(({ name }) => name === selected) ?? preview.files[0])?.name ?? null,
      }))
    } catch (error) {
      if (request !== newestRequest) return
      set({ preview: null, selected: null, loading: false, error: errorText(error) })
    }
  }

  return {
    open: false,
    loading: false,
    saving: false,
    redactHostsAndUsers: false,
    error: null,
    preview: null,
    selected: null,
    savedPath: null,

    openDialog() {
      set({ open: true, preview: null, selected: null, savedPath: null, error: null })
      void load()
    },
    close() {
      newestRequest++
      // The files stay: without them the dialog would lose its content, and the focus, before it has faded.
      set({ open: false, loading: false, saving: false })
    },
    setRedact(redactHostsAndUsers) {
      set({ redactHostsAndUsers, savedPath: null })
      void load()
    },
    select: (selected) => set({ selected }),

    async save() {
      const { preview, loading, redactHostsAndUsers } = get()
      if (!preview || loading) return
      set({ saving: true, error: null })
      try {
        const result = await ipc.support.save(preview.token, { redactHostsAndUsers })
        set({ saving: false, savedPath: result.saved ? result.filePath : null })
      } catch (error) {
        set({ saving: false, error: errorText(error) })
      }
    },
  }
})
