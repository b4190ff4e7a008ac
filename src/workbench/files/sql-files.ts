// SQL files of the user: opening one, and saving a tab to one. Where the browser lends a handle to the
// file, a later save writes to the same place without asking; elsewhere it is a download.

declare global {
  interface Window {
    showOpenFilePicker?(options: object): Promise<FileSystemFileHandle[]>
    showSaveFilePicker?(options: object): Promise<FileSystemFileHandle>
  }
}

export interface PickedSqlFile {
  readonly name: string
  readonly text: string
  readonly handle?: FileSystemFileHandle
}

const types = [{ description: 'SQL files', accept: { 'text/plain': ['.sql', '.txt'] } }]

const handles = new Map<string, FileSystemFileHandle>() // by tab id

export function rememberFileHandle(tabId: string, handle: FileSystemFileHandle | undefined): void {
  if (handle) handles.set(tabId, handle)
}

/** Null when the user chose none. */
export async function pickSqlFile(): Promise<PickedSqlFile | null> {
  const picked = await ask(async () => (await window.showOpenFilePicker?.({ types }))?.[0])
  if (picked === 'cancelled') return null
  if (!picked) return chooseWithInput()
  const file = await picked.getFile()
  return { name: file.name, text: await file.text(), handle: picked }
}

/** Gives the file's name, or null when the user chose no place for it. */
export async function saveSqlFile(
  tabId: string,
  text: string,
  suggestedName: string,
  saveAs = false,
): Promise<string | null> {
  const handle =
    (saveAs ? undefined : handles.get(tabId)) ??
    (await ask(async () => window.showSaveFilePicker?.({ suggestedName, types })))
  if (handle === 'cancelled') return null
  if (!handle) {
    download(text, suggestedName)
    return suggestedName
  }
  const file = await handle.createWritable()
  try {
    await file.write(text)
  } catch (error) {
    await file.abort() // the file keeps what it held
    throw error
  }
  await file.close()
  handles.set(tabId, handle)
  return handle.name
}

export function fileNameForTitle(title: string): string {
  const name = title.replace(/[\\/:*?"<>|]+/g, '-').trim() || 'query'
  return /\.sql$/i.test(name) ? name : `${name}.sql`
}

/** Undefined where the browser has no such picker, or may not show it. */
async function ask<Answer>(
  pick: () => Promise<Answer | undefined>,
): Promise<Answer | 'cancelled' | undefined> {
  try {
    return await pick()
  } catch (error) {
    return (error as Error).name === 'AbortError' ? 'cancelled' : undefined
  }
}

function chooseWithInput(): Promise<PickedSqlFile | null> {
  const input = document.createElement('input')
  input.type = 'file'
  input.accept = '.sql,.txt,text/plain'
  return new Promise((resolve, reject) => {
    input.oncancel = () => resolve(null)
    input.onchange = () => {
      const file = input.files?.[0]
      if (file) file.text().then((text) => resolve({ name: file.name, text }), reject)
      else resolve(null)
    }
    input.click()
  })
}

function download(text: string, name: string): void {
  const url = URL.createObjectURL(new Blob([text], { type: 'text/plain' }))
  const link = document.createElement('a')
  link.href = url
  link.download = name
  link.click()
  setTimeout(() => URL.revokeObjectURL(url), 10_000)
}
