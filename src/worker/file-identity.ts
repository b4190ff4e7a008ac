// Is the file at a path still the one that was opened? One that was deleted and made anew is another.

import { statSync } from 'node:fs'

/** Undefined while there is no file. */
export function fileIdentity(path: string): string | undefined {
  const stats = statSync(path, { bigint: true, throwIfNoEntry: false })
  return stats && `${stats.dev} ${stats.ino}`
}

/** For a file that we only read: it is another one as well once somebody has written into it. */
export function unchangedFileIdentity(path: string): string | undefined {
  const stats = statSync(path, { bigint: true, throwIfNoEntry: false })
  return stats && `${stats.dev} ${stats.ino} ${stats.size} ${stats.mtimeNs}`
}
