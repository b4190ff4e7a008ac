// Text files of the user: choosing one to read, and a place to write to. Where the browser lends a handle to
// the file, it can be written again without asking; elsewhere it is a download.

import type { PickedFile } from '../../shared/bridge/page-hooks'
import { downloadFile } from './download-file'

declare global {
  interface Window {
    showOpenFilePicker?(options: object): Promise<FileSystemFileHandle[]>
    openPickedFile?(file: PickedFile): FileSystemFileHandle
    showSaveFilePicker?(options: object): Promise<FileSystemFileHandle>
  }
}

export interface TextFileType {
  readonly description: string
  readonly accept: Readonly<Record<string, readonly string[]>> // media type to extensions
}

export interface PickedTextFile {
  readonly name: string
  readonly text: string
  readonly handle?: FileSystemFileHandle
}

/** Null when the user chose none. */
export async function pickTextFile(type: TextFileType): Promise<PickedTextFile | null> {
  const picked = await ask(async () => (await window.showOpenFilePicker?.({ types: [type] }))?.[0])
  if (picked === 'cancelled') return null
  if (!picked) return chooseWithInput(type)
  return readTextFile(picked)
}

export async function readTextFile(handle: FileSystemFileHandle): Promise<PickedTextFile> {
  const file = await handle.getFile()
  return { name: file.name, text: await file.text(), handle }
}

/** Returns where the text was saved, or null when the user chose no place for it. */
export async function saveTextFile(
  type: TextFileType,
  text: string,
  suggestedName: string,
  known?: FileSystemFileHandle,
): Promise<{ readonly name: string; readonly handle?: FileSystemFileHandle } | null> {
  const handle =
    known ?? (await ask(async () => window.showSaveFilePicker?.({ suggestedName, types: [type] })))
  if (handle === 'cancelled') return null
  if (!handle) {
    download(type, text, suggestedName)
    return { name: suggestedName }
  }
  const writing = lastWrite.then(() => write(handle, text))
  lastWrite = writing.catch(() => {})
  await writing
  return { name: handle.name, handle }
}

// Writes run one after the other: of two saves in a row, the earlier one could end last and stay in the file.
let lastWrite: Promise<unknown> = Promise.resolve()

async function write(handle: FileSystemFileHandle, text: string): Promise<void> {
  const file = await handle.createWritable()
  try {
    await file.write(text)
  } catch (error) {
    await file.abort() // the file keeps what it held
    throw error
  }
  await file.close()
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

function chooseWithInput({ accept }: TextFileType): Promise<PickedTextFile | null> {
  const input = document.createElement('input')
  input.type = 'file'
  input.accept = [...Object.values(accept).flat(), ...Object.keys(accept)].join()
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

function download({ accept }: TextFileType, text: string, name: string): void {
  const [type = 'text/plain'] = Object.keys(accept)
  downloadFile(new Blob([text], { type }), name)
}
