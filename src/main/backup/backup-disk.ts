// The files around a backup, as they are written and read in the file process.

import { lstatSync, readdirSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { canonicalPath, readFile } from '../../desktop/files/disk'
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
    renameSync(writeTo, target)
    return size
  } finally {
    removePartial(writeTo)
  }
}

export function removePartial(path: string): void {
  rmSync(path, { force: true })
}

// As the folder holds no other folder, a name that leads out of it begins with one or two dots and a slash.
const TABLES = /\0\.\.?[\\/]/ // each text of `toc.dat` stands behind its length
const LARGE_OBJECTS = /\s\.\.?[\\/]/ // an object's number stands before each name

/**
 * Returns a file of a backup folder that could lead to others, if there is one. Its tables of contents name the
 * files that pg_restore reads, so a crafted one could put any file of the user into the database, where others
 * read it. Everything else that is wrong with the folder is left to pg_restore.
 */
export function fileThatLeadsOut(folder: string): string | undefined {
  return readdirSync(folder).find((name) => {
    stillWorking()
    const path = join(folder, name)
    const isList = /^toc\.dat$|\.toc$/.test(name)
    // pg_dump never packs its lists, though pg_restore would read them.
    const isPackedList = /(?:^toc\.dat|\.toc)\.\w+$/.test(name)
    const leadsOut = name === 'toc.dat' ? TABLES : LARGE_OBJECTS
    if (!lstatSync(path).isFile() || isPackedList) return true
    return isList && leadsOut.test(readFile(path).toString('latin1'))
  })
}
