// Can SQLite read a file that lies where nothing can be written, such as on a DVD or in a snapshot? With a
// write-ahead log it otherwise refuses, since it cannot make the side files that its readers share.

import {
  accessSync,
  closeSync,
  constants,
  openSync,
  readSync,
  realpathSync,
  statSync,
} from 'node:fs'
import { pathToFileURL } from 'node:url'

const WAL = 2 // in two bytes of the header, for writing and for reading
const VERSIONS_AT = 18

/**
 * The address of such a file, by which SQLite asks for no locks and no side files. Undefined for every other file,
 * which may change while it is read, or whose last changes still lie in its log.
 */
export function frozenFileUri(path: string): string | undefined {
  try {
    const file = realpathSync(path)
    const log = statSync(`${file}-wal`, { throwIfNoEntry: false })
    if (log?.size || !isOnReadOnlyMedium(file) || !usesLog(file)) return undefined
    return `${pathToFileURL(file).href}?immutable=1`
  } catch {
    return undefined // SQLite itself says what is wrong
  }
}

function isOnReadOnlyMedium(file: string): boolean {
  try {
    accessSync(file, constants.W_OK)
    return false
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EROFS'
  }
}

function usesLog(file: string): boolean {
  const versions = Buffer.alloc(2)
  const handle = openSync(file, 'r')
  try {
    readSync(handle, versions, 0, 2, VERSIONS_AT)
  } finally {
    closeSync(handle)
  }
  return versions.includes(WAL)
}
