// Is a file a SQLite database, and how does one begin? Runs in the file process.

import { closeSync, existsSync, openSync, readSync, statSync, type Stats } from 'node:fs'
import Database from 'better-sqlite3'
import { FLUSH_WITHIN_MS, stillWorking } from '../../desktop/files/still-working'
import { errorText } from '../../shared/errors/error-text'
import { isNodeUpdated, NODE_UPDATED } from '../../shared/errors/node-updated'

const SQLITE_MAGIC = 'SQLite format 3\0'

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
  stillWorking(FLUSH_WITHIN_MS)
  const database = openDatabase(path)
  try {
    database.pragma('user_version = 0') // writes the file's header
  } finally {
    database.close()
  }
}

function openDatabase(path: string): Database.Database {
  try {
    return new Database(path)
  } catch (error) {
    throw isNodeUpdated(error) ? new Error(NODE_UPDATED, { cause: error }) : error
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
