// Files of a connection are chosen in a dialog of the application, which also notes that they may be read.

import { ipc } from '../ipc'
import { errorText } from '../store/error-text'
import type { ConnectionForm } from './connection-form'
import { changeForm, reportFailure } from './use-connection-editor'

type TakePath = (form: ConnectionForm, path: string) => ConnectionForm

/** A key or a certificate. */
export function pickFile(title: string, take: TakePath): Promise<void> {
  return pick(() => ipc.conn.pickFile(title), take)
}

export function pickSqliteFile(mode: 'open' | 'create'): Promise<void> {
  return pick(() => ipc.conn.pickSqliteFile(mode), takeDatabase)
}

export function pickDuckdbFile(): Promise<void> {
  return pick(async () => {
    const picked = await ipc.conn.pickDataFiles('database')
    const [problem] = picked?.problems ?? []
    if (problem) throw new Error(problem)
    return picked?.files[0] ?? null
  }, takeDatabase)
}

const takeDatabase: TakePath = (form, file) => ({ ...form, file })

async function pick(ask: () => Promise<string | null>, take: TakePath): Promise<void> {
  try {
    const path = await ask()
    if (path !== null) changeForm((form) => take(form, path))
  } catch (error) {
    reportFailure(errorText(error))
  }
}
