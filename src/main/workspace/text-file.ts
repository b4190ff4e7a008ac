// Reads and writes the texts of a workspace. Other people and programs change them too, and have to be able to
// read what we write, so these files are not for their owner alone.

import { isUtf8 } from 'node:buffer'
import { createHash } from 'node:crypto'
import { chmodSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { renameOver } from '../../desktop/files/rename-over'
import { beforeLastStep, FLUSH_WITHIN_MS, stillWorking } from '../../desktop/files/still-working'
import { errorText } from '../../shared/errors/error-text'

export const MAX_WORKSPACE_FILE_BYTES = 1024 * 1024

export type TextOnDisk =
  | { readonly state: 'read'; readonly text: string }
  | { readonly state: 'missing' }
  | { readonly state: 'unreadable'; readonly reason: string }

export function readTextFile(path: string): TextOnDisk {
  stillWorking()
  try {
    const stats = statSync(path)
    if (!stats.isFile()) return { state: 'unreadable', reason: 'is not a file' }
    if (stats.size > MAX_WORKSPACE_FILE_BYTES) {
      return { state: 'unreadable', reason: 'is larger than 1 MiB' }
    }
    stillWorking()
    const bytes = readFileSync(path)
    // Letters that we cannot read would be lost when the text is saved again.
    if (!isUtf8(bytes)) return { state: 'unreadable', reason: 'is not UTF-8 text' }
    return { state: 'read', text: bytes.toString('utf8') }
  } catch (error) {
    if ((error as { code?: unknown }).code === 'ENOENT') return { state: 'missing' }
    return { state: 'unreadable', reason: `cannot be read: ${errorText(error)}` }
  }
}

/** At every moment either the old text or the new one is there. */
export function writeTextFile(path: string, text: string): void {
  stillWorking()
  mkdirSync(dirname(path), { recursive: true })
  const partial = `${path}.${process.pid}.tmp`
  rmSync(partial, { force: true })
  try {
    stillWorking(FLUSH_WITHIN_MS)
    // The file must be new: a link of that name could have come with the workspace.
    writeFileSync(partial, text, { flag: 'wx', flush: true })
    stillWorking()
    const mode = modeOf(path)
    if (mode !== undefined) chmodSync(partial, mode)
    beforeLastStep()
    renameOver(partial, path)
  } catch (error) {
    rmSync(partial, { force: true })
    throw error
  }
}

/** Equal texts have equal revisions, whoever wrote them. */
export function revisionOf(text: string): string {
  return sha1(text).slice(0, 16)
}

export function sha1(text: string): string {
  return createHash('sha1').update(text, 'utf8').digest('hex')
}

export function jsonFile(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`
}

function modeOf(path: string): number | undefined {
  const stats = statSync(path, { throwIfNoEntry: false })
  return stats && stats.mode & 0o777
}
