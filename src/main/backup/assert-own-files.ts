import { backupDisk } from './backup-file'

/** Fails with a sentence for the user when a backup folder could lead to files outside of it. */
export async function assertOwnFiles(folder: string): Promise<void> {
  const name = await backupDisk.fileThatLeadsOut(folder)
  if (name === undefined) return
  throw new Error(
    `Restore refused: ${JSON.stringify(name)} in this backup folder could lead to files outside of it.`,
  )
}
