// Where a backup is written until it is complete: beside the chosen file, so that an earlier backup of that
// name stays whole until there is a new one.

import { renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { canonicalPath } from '../connections/canonical-path'

export interface BackupFile {
  readonly writeTo: string
  /** Puts the complete backup in its place. Returns its size, if it is one file. */
  keep(): { bytes?: number }
  discard(): void
}

/** Creates the file at once, so that a folder without write access is found out before anything runs. */
export function openBackupFile(outputPath: string): BackupFile {
  const target = canonicalPath(outputPath) // behind a link, the file that it leads to
  const earlier = statSync(target, { throwIfNoEntry: false })
  if (earlier && !earlier.isFile()) throw new Error('Choose a file, not a folder, for this format.')
  const writeTo = `${target}.${process.pid}-${Date.now()}.partial`
  // Whoever could not read the earlier backup cannot read this one.
  writeFileSync(writeTo, '', { mode: earlier?.mode ?? 0o666, flag: 'wx' })
  const discard = () => rmSync(writeTo, { force: true })
  return {
    writeTo,
    discard,
    keep() {
      try {
        const { size } = statSync(writeTo)
        renameSync(writeTo, target)
        return { bytes: size }
      } finally {
        discard()
      }
    },
  }
}

/** The same for a backup that is a folder. pg_dump creates it itself, and refuses one that holds anything. */
export function backupFolder(outputPath: string): BackupFile {
  return { writeTo: outputPath, keep: () => ({}), discard() {} }
}
