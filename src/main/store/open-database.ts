// The one file that keeps everything between starts. It is opened as it is or not at all: a file
// that this version cannot read may be all that the user has, so nothing is ever created over it.

import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import BetterSqlite3, { type Database } from 'better-sqlite3'
import { createForOwner, keepForOwner } from '../files/owner-only'
import { logger } from '../log/logger'
import { SCHEMA_VERSION, schemaVersion } from './migrate'
import { plainStoreError } from './plain-store-error'

export function openDatabase(file: string, prepare: (database: Database) => void): Database {
  logger.info('[ketrel] opening sqlite database at', file)
  try {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
    createForOwner(file) // SQLite gives the files beside it the same rights
    for (const beside of ['-wal', '-shm']) keepForOwner(file + beside)
    return open(file, prepare, 'NORMAL')
  } catch (error) {
    throw plainStoreError(error, file)
  }
}

function open(
  file: string,
  prepare: (database: Database) => void,
  lockingMode: 'NORMAL' | 'EXCLUSIVE',
): Database {
  const database = new BetterSqlite3(file)
  try {
    database.pragma(`locking_mode = ${lockingMode}`)
    refuseNewerVersion(database, file)
    database.pragma('journal_mode = WAL')
    database.pragma('foreign_keys = ON')
    database.pragma('synchronous = NORMAL')
    database.pragma('busy_timeout = 5000')
    prepare(database)
    return database
  } catch (error) {
    database.close()
    // A full disk has no room for the file that connections share. Alone, we need none, and the
    // user can at least reach the saved connections.
    const { code } = error as { code?: unknown }
    if (code !== 'SQLITE_IOERR_SHMSIZE' || lockingMode === 'EXCLUSIVE') throw error
    return open(file, prepare, 'EXCLUSIVE')
  }
}

function refuseNewerVersion(database: Database, file: string): void {
  if (schemaVersion(database) <= SCHEMA_VERSION) return
  throw new Error(
    `The data in ${file} was written by a newer version of Ketrel, which this one cannot read. ` +
      'Install the newer version again. The file was not changed.',
  )
}
