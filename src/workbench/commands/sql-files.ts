// SQL files of the user: opening one, and saving a tab to one. A later save of the same tab writes to the
// same place without asking, where the browser allows it.

import { useUpdateToasts } from '../store/use-update-toasts'
import { pickTextFile, saveTextFile, type PickedTextFile } from '../base/text-files'

const sqlFiles = { description: 'SQL files', accept: { 'text/plain': ['.sql', '.txt'] } }

const UNREADABLE = '\uFFFD'

const handles = new Map<string, FileSystemFileHandle>() // by tab id

export function rememberFileHandle(tabId: string, handle: FileSystemFileHandle | undefined): void {
  if (handle) handles.set(tabId, handle)
}

/** Null when the user chose none. */
export async function pickSqlFile(): Promise<PickedTextFile | null> {
  const file = await pickTextFile(sqlFiles)
  if (!file?.text.includes(UNREADABLE)) return file
  useUpdateToasts.getState().push({
    id: 'sql-file',
    tone: 'warn',
    title: `Some characters of ${file.name} could not be read`,
    detail: `They are not UTF-8, and are shown as ${UNREADABLE}. Saving asks for a place, so that the file keeps them.`,
    actions: [],
  })
  return { name: file.name, text: file.text }
}

/** Gives the file's name, or null when the user chose no place for it. */
export async function saveSqlFile(
  tabId: string,
  text: string,
  suggestedName: string,
  saveAs = false,
): Promise<string | null> {
  const known = saveAs ? undefined : handles.get(tabId)
  const saved = await saveTextFile(sqlFiles, text, suggestedName, known)
  if (!saved) return null
  rememberFileHandle(tabId, saved.handle)
  return saved.name
}

export function fileNameForTitle(title: string): string {
  const name = title.replace(/[\\/:*?"<>|]+/g, '-').trim() || 'query'
  return /\.sql$/i.test(name) ? name : `${name}.sql`
}
