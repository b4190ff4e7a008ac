// Tells when other programs change a workspace. The watch goes on in a process of its own, since the folder may
// lie on a share that goes silent.

import { setTimeout as pause } from 'node:timers/promises'
import { holdFileProcess } from '../../desktop/files/in-file-process'
import { logger } from '../log/logger'
import type * as watchDisk from './watch-disk'

const TRY_AGAIN_MS = 5_000

/** Calls `onChange` once for a burst of changes. Resolves, once it watches, to the function that ends the watch. */
export async function watchWorkspace(root: string, onChange: () => void): Promise<() => void> {
  const process = holdFileProcess<typeof watchDisk>('workspaceWatch')
  let isOver = false
  const follow = async () => {
    while (!isOver) {
      try {
        await process.disk.nextChange(root)
      } catch (error) {
        if (isOver) return
        logger.warn('[ketrel] the workspace is not watched for now:', error)
        await pause(TRY_AGAIN_MS, undefined, { ref: false })
      }
      if (!isOver) onChange() // also after a silence, in which changes went unnoticed
    }
  }
  await process.disk.watchFolders(root)
  void follow()
  return () => {
    isOver = true
    process.end()
  }
}
