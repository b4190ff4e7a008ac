// Removes what a killed worker has left of a file. Workers write under another name beside the
// file, and rename it at the end.

import { files } from '../../desktop/files/in-file-process'
import { logger } from '../log/logger'

// The worker's id and the time; SQLite keeps further files beside a database that it writes.
const PARTIAL_ENDING = /^\.\d+-\d+\.partial(?:-journal|-wal|-shm)?$/

/** The order is given at once, and carried out also when the application quits right afterwards. */
export async function removeUnfinishedFiles(filePath: string): Promise<void> {
  try {
    await files.removeBeside(filePath, PARTIAL_ENDING)
  } catch (error) {
    logger.warn('[ketrel] a partial file stays behind:', (error as NodeJS.ErrnoException).code)
  }
}
