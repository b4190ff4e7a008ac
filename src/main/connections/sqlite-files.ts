// Which SQLite files may be opened? The page names a file by its path, so only those count that the user has
// chosen, dropped or saved.

import { isAbsolute } from 'node:path'
import { files, inFileProcess } from '../../desktop/files/in-file-process'
import { isSameFile } from './is-same-file'
import type * as sqliteDisk from './sqlite-disk'

export const { sqliteFileProblem, createSqliteFile } = inFileProcess<typeof sqliteDisk>('sqlite')

const allowed = new Set<string>() // for as long as the application runs

export async function allowSqlitePath(path: string): Promise<void> {
  allowed.add(await files.canonicalPath(path))
}

/** `saved` is the file of the saved connection with the same id. */
export async function assertSqlitePathAllowed(
  path: string,
  saved: string | undefined,
): Promise<void> {
  if (!path || path.includes('\0') || !isAbsolute(path)) {
    throw new Error('Choose the SQLite file with the file picker.')
  }
  if (allowed.has(await files.canonicalPath(path))) return
  if (saved && (await isSameFile(path, saved))) return
  throw new Error('Choose the SQLite file with the file picker first.')
}
