// A worker writes a file under another name beside it, and renames it at the end. One that was killed
// meanwhile can remove nothing itself.

import { readdirSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { logger } from '../log/logger'

// The worker's id and the time; SQLite keeps further files beside a database that it writes.
const PARTIAL_ENDING = /^\.\d+-\d+\.partial(?:-journal|-wal|-shm)?$/

/** Done when it returns, since the application may be about to quit. */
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
