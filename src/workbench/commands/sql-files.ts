// SQL files of the user: opening one, and saving a tab to one. A later save of the same tab writes to the
// same place without asking, where the browser allows it.

import type { PickedFile } from '../../shared/bridge/page-hooks'
import { onTabReturn } from '../store/panes/returning-tabs'
import { useUpdateToasts } from '../store/use-update-toasts'
import { pickTextFile, readTextFile, saveTextFile, type PickedTextFile } from '../base/text-files'

const sqlFiles = { description: 'SQL files', accept: { 'text/plain': ['.sql', '.txt'] } }

const UNREADABLE = '\uFFFD'

interface KnownFile {
  readonly handle: FileSystemFileHandle
  readonly text: string // as the tab last read or wrote it
}

const files = new Map<string, KnownFile>() // by tab id
let lastSave: Promise<unknown> = Promise.resolve()

export function rememberFile(tabId: string, { handle, text }: Partial<KnownFile>): void {
  if (handle && text !== undefined) files.set(tabId, { handle, text })
}

onTabReturn(({ id }, tabId) => rememberFile(tabId, files.get(id) ?? {}))

/** Whether saving would replace what another program, or another tab, has written to the tab's file. */
export async function wouldReplaceChanges(tabId: string, text: string): Promise<boolean> {
  await lastSave
  const known = files.get(tabId)
  if (!known) return false
  try {
    const onDisk = await (await known.handle.getFile()).text()
    return onDisk !== known.text && onDisk !== text
  } catch {
    return false // it is gone, or the save will say what is wrong
  }
}

/** Null when the user chose none. */
export async function pickSqlFile(): Promise<PickedTextFile | null> {
  const file = await pickTextFile(sqlFiles)
  return file && afterWarnings(file)
}

/** Reads a file that the user chose elsewhere. */
export async function readSqlFile(file: PickedFile): Promise<PickedTextFile> {
  const handle = window.openPickedFile?.(file)
  if (!handle) throw new Error('Open it with File → Open.')
  return afterWarnings(await readTextFile(handle))
}

/** Warns of what the editor will not keep. A file whose letters it can't read loses its place. */
function afterWarnings(file: PickedTextFile): PickedTextFile {
  if (mixesLineEnds(file.text)) {
    useUpdateToasts.getState().push({
      id: 'sql-file-line-ends',
      tone: 'warn',
      title: `${file.name} mixes different line ends`,
      detail:
        'The editor makes them alike, also within the values that the SQL stores. To keep those exactly, run the file with the client of your server.',
      actions: [],
    })
  }
  if (!file.text.includes(UNREADABLE)) return file
  useUpdateToasts.getState().push({
    id: 'sql-file',
    tone: 'warn',
    title: `Some characters of ${file.name} could not be read`,
    detail: `They are not UTF-8, and are shown as ${UNREADABLE}. Saving asks for a place, so that the file keeps them.`,
    actions: [],
  })
  return { name: file.name, text: file.text }
}

function mixesLineEnds(text: string): boolean {
  return [/\r\n/, /(?<!\r)\n/, /\r(?!\n)/].filter((lineEnd) => lineEnd.test(text)).length > 1
}

/** Returns the file's name, or null when the user chose no place for it. */
export async function saveSqlFile(
  tabId: string,
  text: string,
  suggestedName: string,
  saveAs = false,
): Promise<string | null> {
  const known = saveAs ? undefined : files.get(tabId)?.handle
  const saving = saveTextFile(sqlFiles, text, suggestedName, known).then((saved) => {
    if (saved) rememberFile(tabId, { ...saved, text })
    return saved?.name ?? null
  })
  if (known) lastSave = saving.catch(() => {})
  return saving
}

export function fileNameForTitle(title: string): string {
  const name = title.replace(/[\\/:*?"<>|]+/g, '-').trim() || 'query'
  return /\.sql$/i.test(name) ? name : `${name}.sql`
}
