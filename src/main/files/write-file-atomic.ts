// Writes a file that holds the user's work: readable by its owner alone, and at every moment either the old
// text or the new one.

import {
  closeSync,
  fsyncSync,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { mkdir, open, rename, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { whenReleased } from '../../shared/errors/held-open'

const OWNER_FOLDER = { recursive: true, mode: 0o700 } as const
const OWNER_FILE = 0o600

export function writeFileAtomic(path: string, text: string): void {
  const folder = dirname(path)
  mkdirSync(folder, OWNER_FOLDER)
  const partial = partialOf(path)
  try {
    writeFileSync(partial, text, { mode: OWNER_FILE, flush: true })
    renameSync(partial, path)
  } catch (error) {
    rmSync(partial, { force: true }) // the disk may be full
    throw error
  }
  syncFolder(folder)
}

/** Durable: it survives a loss of power too, which takes longer. */
export async function writeFileAtomicAsync(
  path: string,
  text: string,
  { durable }: { durable: boolean },
): Promise<void> {
  const folder = dirname(path)
  await mkdir(folder, OWNER_FOLDER)
  const partial = partialOf(path)
  try {
    await writeFile(partial, text, { mode: OWNER_FILE, flush: durable })
    await whenReleased(() => rename(partial, path), process.platform)
  } catch (error) {
    await rm(partial, { force: true })
    throw error
  }
  if (durable) await syncFolderAsync(folder)
}

/** Makes sure that a rename in the folder survives a loss of power. Not every system can do it for a folder. */
export function syncFolder(folder: string): void {
  try {
    const handle = openSync(folder, 'r')
    try {
      fsyncSync(handle)
    } finally {
      closeSync(handle)
    }
  } catch {
    // The file itself is safely written, so this is no failure.
  }
}

async function syncFolderAsync(folder: string): Promise<void> {
  try {
    const handle = await open(folder, 'r')
    await handle.sync().finally(() => handle.close())
  } catch {
    // As in `syncFolder`, this is no failure.
  }
}

function partialOf(path: string): string {
  return `${path}.${process.pid}.tmp`
}
