// Where a backup is written until it is complete: beside the chosen file, so that an earlier backup of that
// name stays whole until there is a new one.

import { inFileProcess } from '../../desktop/files/in-file-process'
import { logger } from '../log/logger'
import type * as folder from './assert-own-files'
import type * as disk from './backup-disk'

const backupDisk = inFileProcess<typeof disk>('backup')
export const backupFolderDisk = inFileProcess<typeof folder>('backupFolder')

export interface BackupFile {
  readonly writeTo: string
  /** Puts the complete backup in its place. Returns its size, if it is one file. */
  keep(): Promise<{ bytes?: number }>
  /** Never fails, since what the user has to hear of failed before. */
  discard(): Promise<void>
}

/** Creates the file at once, so that a folder without write access is found out before anything runs. */
export async function openBackupFile(outputPath: string): Promise<BackupFile> {
  const { target, writeTo } = await backupDisk.createPartial(outputPath)
  return {
    writeTo,
    keep: async () => ({ bytes: await backupDisk.keepPartial(target, writeTo) }),
    async discard() {
      try {
        await backupDisk.removePartial(writeTo)
      } catch (error) {
        logger.warn('[ketrel] a partial backup stays behind:', error)
      }
    },
  }
}

/** The same for a backup that is a folder. pg_dump creates it itself, and refuses one that holds anything. */
export function backupFolder(outputPath: string): BackupFile {
  return { writeTo: outputPath, keep: async () => ({}), discard: async () => {} }
}
