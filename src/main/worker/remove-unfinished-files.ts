// Removes what a killed worker has left of a file. Workers write under another name beside the
// file, and rename it at the end.

import { readdirSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { logger } from '../log/logger'

// The worker's id and the time; SQLite keeps further files beside a database that it writes.
const PARTIAL_ENDING = /^\.\d+-\d+\.partial(?:-journal|-wal|-shm)?$/

/** Removes them before it returns, since the application may be about to quit. */
export function removeUnfinishedFiles(filePath: string): void {
  const folder = dirname(filePath)
  const target = basename(filePath)
  try {
    for (const name of readdirSync(folder)) {
      const isPartial = name.startsWith(target) && PARTIAL_ENDING.test(name.slice(target.length))
      if (isPartial) rmSync(join(folder, name), { force: true })
    }
  } catch (error) {
    logger.warn('[ketrel] a partial file stays behind:', (error as NodeJS.ErrnoException).code)
  }
}
