// Files of a connection are chosen in a dialog of the application, which also notes that they may be read.

import { ipc } from '../base/ipc'
import { errorText } from '../../shared/errors/error-text'
import type { ConnectionForm } from './connection-form'
import { focusElement } from './focus-field'
import { changeForm, reportFailure } from './use-connection-editor'

type TakePath = (form: ConnectionForm, path: string) => ConnectionForm

/** Lets the user choose a key or a certificate. */
export async function pickFile(title: string, take: TakePath): Promise<void> {
  await pick(() => ipc.conn.pickFile(title), take)
}

export function pickSqliteFile(mode: 'open' | 'create'): Promise<void> {
  return pickDatabase(() => ipc.conn.pickSqliteFile(mode))
}

export function pickDuckdbFile(): Promise<void> {
  return pickDatabase(async () => {
    const picked = await ipc.conn.pickDataFiles('database')
    const [problem] = picked?.problems ?? []
    if (problem) throw new Error(problem)
    return picked?.files[0] ?? null
  })
}

type AskForPath = () => Promise<string | null>

async function pickDatabase(ask: AskForPath): Promise<void> {
  // The focus moves to the field, where Enter connects. On the button, Enter would ask for a file again.
  if (await pick(ask, (form, file) => ({ ...form, file }))) focusElement('conn-file')
}

/** False when nothing was chosen. */
async function pick(ask: AskForPath, take: TakePath): Promise<boolean> {
  try {
    const path = await ask()
    if (path !== null) changeForm((form) => take(form, path))
    return path !== null
  } catch (error) {
    reportFailure(errorText(error))
    return false
  }
}
