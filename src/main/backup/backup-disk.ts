// The files around a backup, as they are written and read in the file process.

import { rmSync, statSync, writeFileSync } from 'node:fs'
import { canonicalPath } from '../../desktop/files/disk'
import { renameOver } from '../../desktop/files/rename-over'
import { stillWorking } from '../../desktop/files/still-working'

/** Creates the file in which a backup grows. `target` is where it belongs, also behind a link. */
export function createPartial(outputPath: string): { target: string; writeTo: string } {
  const target = canonicalPath(outputPath)
  const earlier = statSync(target, { throwIfNoEntry: false })
  if (earlier && !earlier.isFile()) throw new Error('Choose a file, not a folder, for this format.')
  stillWorking()
  const writeTo = `${target}.${process.pid}-${Date.now()}.partial`
  // Whoever could not read the earlier backup cannot read this one.
  writeFileSync(writeTo, '', { mode: earlier?.mode ?? 0o666, flag: 'wx' })
  return { target, writeTo }
}

/** Puts the complete backup in its place, and returns its size. */
export function keepPartial(target: string, writeTo: string): number {
  try {
    const { size } = statSync(writeTo)
    stillWorking()
    renameOver(writeTo, target)
    return size
  } finally {
    removePartial(writeTo)
  }
}

export function removePartial(path: string): void {
  rmSync(path, { force: true })
}
