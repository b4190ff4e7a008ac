// Makes the store's file smaller after deletions. SQLite keeps the free room in the file, and to write the file
// anew would stop the application for as long as it is large. So it goes in steps, with other work in between.

import type { Database } from 'better-sqlite3'
import { logger } from '../log/logger'
import { withoutWaiting } from './side-writer'

const PAGES_AT_ONCE = 2_000
const PAUSE_MS = 20
const INCREMENTAL = 2

// A file of an earlier version must be written anew once, before it can shrink in steps. One with more than this
// in it stays as large as it is, and what is recorded later fills the room.
const MOST_REWRITTEN_BYTES = 64 * 1024 * 1024

/** Begins soon, and never throws: nothing is lost when the file stays as it is. */
export function shrinkFile(database: Database): void {
  const later = (step: () => void) => {
    const timer = setTimeout(() => {
      if (!database.open) return
      try {
        withoutWaiting(database, step)
      } catch (error) {
        // This happens on a full disk, or while another program holds the file.
        logger.warn('[ketrel] the store could not be made smaller:', error)
      }
    }, PAUSE_MS)
    timer.unref()
  }
  const read = (pragma: string) => database.pragma(pragma, { simple: true }) as number

  const giveBack = () => {
    if (read('freelist_count') > 0) {
      database.pragma(`incremental_vacuum(${PAGES_AT_ONCE})`)
      later(giveBack)
    } else database.pragma('wal_checkpoint(TRUNCATE)') // only now does the file itself get shorter
  }
  later(() => {
    if (read('auto_vacuum') !== INCREMENTAL) {
      const used = read('page_count') - read('freelist_count')
      if (used * read('page_size') > MOST_REWRITTEN_BYTES) return
      database.pragma(`auto_vacuum = ${INCREMENTAL}`)
      database.exec('VACUUM')
    }
    giveBack()
  })
}
