// Does a backup folder lead to its own files only? Its tables of contents name the files that pg_restore reads,
// so a crafted one could put any file of the user into the database, where others read it. So only the names that
// pg_dump gives are allowed, and only lists that are read here as pg_restore reads them. This runs in the file process.

import { lstatSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { readFile } from '../../desktop/files/disk'
import { stillWorking } from '../../desktop/files/still-working'
import { readArchiveEntries } from './read-archive-entries'

const CONTENTS = 'toc.dat'
const TABLE_DATA = /^\d+\.dat$/
const STRAY_LINE = /^(?!\d+ blob_\d+\.dat$)/m // an object's number stands before each name

/** Fails with a sentence for the user. What is wrong with the data itself is left to pg_restore. */
export function assertOwnFiles(folder: string): void {
  const names = readdirSync(folder)
  if (!names.includes(CONTENTS)) {
    throw new Error(`This folder is no backup of pg_dump: it holds no "${CONTENTS}".`)
  }
  for (const name of names) {
    stillWorking()
    if (!lstatSync(join(folder, name)).isFile()) throw refusal(name)
  }

  const archive = readArchiveEntries(readFile(join(folder, CONTENTS)))
  if (!archive) throw refusal(CONTENTS)
  // Before version 1.16, pg_restore reads the large objects from this list, whatever name is given.
  const lists = archive.minorVersion < 16 ? /^blobs\.toc$/ : /^blobs_\d+\.toc$/
  for (const { kind, fileName } of archive.entries) {
    if (fileName === '') continue
    if (!(kind === 'BLOBS' ? lists : TABLE_DATA).test(fileName)) throw refusal(CONTENTS)
    // pg_restore would look for a packed list in place of one that is missing.
    const objects = kind === 'BLOBS' ? listIn(folder, fileName) : ''
    if (objects !== '' && STRAY_LINE.test(objects.replace(/\n$/, ''))) throw refusal(fileName)
  }
}

function listIn(folder: string, name: string): string {
  try {
    return readFile(join(folder, name)).toString('latin1')
  } catch (cause) {
    throw new Error(`The backup is incomplete: its folder holds no "${name}".`, { cause })
  }
}

function refusal(name: string): Error {
  return new Error(
    `Restore refused: ${JSON.stringify(name)} in this backup folder could lead to files outside of it. ` +
      'Restore it with pg_restore yourself if you trust it.',
  )
}
