// Which SQLite files may be opened, and is a file one? The page names a file by its path, so only those
// count that the user has chosen, dropped or saved.

import Database from 'better-sqlite3'
import { closeSync, existsSync, openSync, readSync, statSync, type Stats } from 'node:fs'
import { isAbsolute } from 'node:path'
import { errorText } from '../../shared/errors/error-text'
import { canonicalPath, isSameFile } from './canonical-path'

const SQLITE_MAGIC = 'SQLite format 3\0'

const allowed = new Set<string>() // for as long as the application runs

export function allowSqlitePath(path: string): void {
  allowed.add(canonicalPath(path))
}

/** `saved` is the file of the saved connection with the same id. */
export function assertSqlitePathAllowed(path: string, saved: string | undefined): void {
  if (!path || path.includes('\0') || !isAbsolute(path)) {
    throw new Error('Choose the SQLite file with the file picker.')
  }
  if (allowed.has(canonicalPath(path)) || (saved && isSameFile(path, saved))) return
  throw new Error('Choose the SQLite file with the file picker first.')
}

/** Undefined for a SQLite database and for an empty file, which is about to become one. */
export function sqliteFileProblem(path: string): string | undefined {
  let stats: Stats
  try {
    stats = statSync(path)
  } catch {
    return 'That file does not exist.'
  }
  if (!stats.isFile()) return 'That path is not a file.'
  if (stats.size === 0) return undefined
  try {
    return readStart(path) === SQLITE_MAGIC ? undefined : 'That file is not a SQLite database.'
  } catch (error) {
    return errorText(error)
  }
}

/** Leaves a database that is already there as it is; throws when something else is. */
export function createSqliteFile(path: string): void {
  if (existsSync(path)) {
    const problem = sqliteFileProblem(path)
    if (problem) throw new Error(problem)
    return
  }
  const database = new Database(path)
  try {
    database.pragma('user_version = 0') // writes the file's header
  } finally {
    database.close()
  }
}

function readStart(path: string): string {
  const file = openSync(path, 'r')
  try {
    const start = Buffer.alloc(SQLITE_MAGIC.length)
    readSync(file, start, 0, start.length, 0)
    return start.toString('latin1')
  } finally {
    closeSync(file)
  }
}
