// Does a backup folder lead to its own files only? Its tables of contents name the files that pg_restore reads,
// so a crafted one could put any file of the user into the database, where others read it.

import { lstat, readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'

// As the folder holds no other folder, a name that leads out of it begins with one or two dots and a slash.
const TABLES = /\0\.\.?[\\/]/ // each text of `toc.dat` stands behind its length
const LARGE_OBJECTS = /\s\.\.?[\\/]/ // an object's number stands before each name

/** Fails with a sentence for the user. Everything else that is wrong with the folder is left to pg_restore. */
export async function assertOwnFiles(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    const path = join(folder, name)
    const isList = /^toc\.dat$|\.toc$/.test(name)
    // pg_dump never packs its lists, though pg_restore would read them.
    const isPackedList = /(?:^toc\.dat|\.toc)\.\w+$/.test(name)
    const leadsOut = name === 'toc.dat' ? TABLES : LARGE_OBJECTS
    if (
      !(await lstat(path)).isFile() ||
      isPackedList ||
      (isList && leadsOut.test(await readFile(path, 'latin1')))
    ) {
      throw refusal(name)
    }
  }
}

function refusal(name: string): Error {
  return new Error(
    `Restore refused: ${JSON.stringify(name)} in this backup folder could lead to files outside of it.`,
  )
}
