// The history and the audit log are written beside a statement, which must neither fail nor wait for
// them. SQLite waits seconds for a file that another program holds, and the whole process with it:
// once is a fair try, but not for every statement.

import type { Database } from 'better-sqlite3'
import { logger } from '../log/logger'

/** The function that it returns makes the writes in one transaction, and never throws. */
export function createSideWriter(
  database: Database,
  what: 'history' | 'audit',
): (write: () => void) => void {
  // Immediate, since a transaction that begins by reading does not wait for a lock at all.
  const { immediate } = database.transaction((write: () => void) => write())
  let wasLocked = false

  return (write) => {
    try {
      if (wasLocked) withoutWaiting(database, () => immediate(write))
      else immediate(write)
      wasLocked = false
    } catch (error) {
      wasLocked = (error as { code?: unknown }).code === 'SQLITE_BUSY'
      logger.error(`[ketrel] ${what} write failed (non-fatal):`, error)
    }
  }
}

/** Does the work, but fails at once instead of waiting while another program holds the file. */
export function withoutWaiting(database: Database, work: () => void): void {
  const usual = database.pragma('busy_timeout', { simple: true })
  database.pragma('busy_timeout = 0')
  try {
    work()
  } finally {
    database.pragma(`busy_timeout = ${usual}`)
  }
}
