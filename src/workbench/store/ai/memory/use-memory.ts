// The notes about saved connections that the assistant reads, as far as they were loaded, and the connection
// whose notes the dialog shows. The application keeps the notes, so they are read again after every change.

import { create } from 'zustand'
import type { MemoryNote } from '../../../../shared/ai/memory-notes'
import { errorText } from '../../../../shared/errors/error-text'
import { ipc } from '../../../base/ipc'

/** The stored note, or why there is none. */
export type NoteAnswer = Awaited<ReturnType<typeof ipc.memory.add>>

export interface MemoryStore {
  notes: ReadonlyMap<string, readonly MemoryNote[]> // by connection, the last changed first
  viewing: { readonly id: string; readonly name: string } | null

  load(connectionId: string): Promise<void>
  add(connectionId: string, text: string, source?: string): Promise<NoteAnswer>
  update(connectionId: string, id: string, text: string): Promise<NoteAnswer>
  /** Throws when the note is still there. */
  remove(connectionId: string, id: string): Promise<void>
  open(id: string, name: string): void
  close(): void
}

export const useMemory = create<MemoryStore>()((set, get) => {
  const newestLoads = new Map<string, number>() // by connection

  async function change(
    connectionId: string,
    send: () => Promise<NoteAnswer>,
  ): Promise<NoteAnswer> {
    try {
      const answer = await send()
      if (answer.ok) await get().load(connectionId)
      return answer
    } catch (error) {
      return { ok: false, error: errorText(error) }
    }
  }

  return {
    notes: new Map(),
    viewing: null,

    async load(connectionId) {
      const load = (newestLoads.get(connectionId) ?? 0) + 1
      newestLoads.set(connectionId, load)
      try {
        const notes = await ipc.memory.list(connectionId)
        if (load !== newestLoads.get(connectionId)) return
        set((memory) => ({ notes: new Map(memory.notes).set(connectionId, notes) }))
      } catch (error) {
        console.error('[ketrel] memory.list failed', error)
      }
    },

    add: (connectionId, text, source = 'user') =>
      change(connectionId, () => ipc.memory.add({ connectionId, text, source })),
    update: (connectionId, id, text) =>
      change(connectionId, () => ipc.memory.update({ connectionId, id, text })),

    async remove(connectionId, id) {
      try {
        await ipc.memory.delete({ connectionId, id })
      } finally {
        await get().load(connectionId)
      }
    },

    open: (id, name) => set({ viewing: { id, name } }),
    close: () => set({ viewing: null }),
  }
})
