// What one chat may know of its connection's notes, and may propose to change in them. Everything is read
// anew at each call, so that a switch or an edit during the chat counts at once.

import type { Database } from 'better-sqlite3'
import {
  findMemoryByRef,
  isMemoryEnabled,
  memoryPromptSection,
  type MemorySection,
} from '../../../shared/ai/memory-prompt'
import type { SettingsShape } from '../../../shared/settings/settings-shape'
import { checkAddMemory, listMemory } from './memory-store'

export interface MemoryTools {
  /** Returns null when the note may be proposed, else why not. */
  readonly checkRemember: (text: string) => string | null
  readonly resolveForget: (
    reference: string,
  ) =>
    | { readonly ok: true; readonly id: string; readonly text: string }
    | { readonly ok: false; readonly error: string }
}

export interface MemoryOptions {
  /** The notes for the prompt; null when there are none to give. */
  readonly memory: () => MemorySection | null
  /** Absent where no notes are kept when the chat starts. */
  readonly memoryTools?: MemoryTools
}

const TURNED_OFF = 'memory is turned off for this connection'

export function memoryOptionsFor(
  database: Database,
  connectionId: string | undefined,
  {
    settings,
    saved,
    secrets,
  }: {
    readonly settings: () => SettingsShape
    readonly saved: boolean // whether the connection is a saved one
    readonly secrets: () => readonly string[]
  },
): MemoryOptions {
  const isEnabled = () => isMemoryEnabled(connectionId, settings())
  const memory = () => memoryForPrompt(database, connectionId, settings())
  if (connectionId === undefined || !saved || !isEnabled()) return { memory }
  return {
    memory,
    memoryTools: {
      checkRemember(text) {
        if (!isEnabled()) return TURNED_OFF
        const checked = checkAddMemory(database, connectionId, text, secrets())
        return checked.ok ? null : checked.error
      },
      resolveForget(reference) {
        if (!isEnabled()) return { ok: false, error: TURNED_OFF }
        const note = findMemoryByRef(listMemory(database, connectionId), reference)
        if (!note) return { ok: false, error: `there is no note ${reference}` }
        return { ok: true, id: note.id, text: note.text }
      },
    },
  }
}

/** Null without a connection, without notes and while they are turned off. */
function memoryForPrompt(
  database: Database,
  connectionId: string | undefined,
  settings: Pick<SettingsShape, 'connectionAiMemory'>,
): MemorySection | null {
  if (connectionId === undefined || !isMemoryEnabled(connectionId, settings)) return null
  return memoryPromptSection(listMemory(database, connectionId))
}
