// SQLite's own words for a bad day mean little to a user. These say what happened and what to do.

export function plainStoreError(error: unknown, file: string): unknown {
  const code = String((error as { code?: unknown } | undefined)?.code)
  const sentence = plainWords.find(([codes]) => codes.test(code))?.[1]
  return sentence
    ? new Error(
        sentence.replace('{file}', () => file),
        { cause: error },
      )
    : error
}

const plainWords: readonly [codes: RegExp, sentence: string][] = [
  [
    /^SQLITE_(NOTADB|CORRUPT)/,
    "Ketrel's data file {file} is damaged. It was left as it is. Put a copy from a backup in its place, " +
      'or move it away to start anew.',
  ],
  [
    /^(SQLITE_(FULL|IOERR_(WRITE|SHMSIZE))|ENOSPC)/,
    'The disk is full, so Ketrel could not save this in {file}. Free some space and try again.',
  ],
  [
    /^SQLITE_(BUSY|LOCKED)/,
    "Another program is using Ketrel's data file {file}. Close that program and try again.",
  ],
  [
    /^(SQLITE_(READONLY|CANTOPEN|PERM|AUTH)|EACCES|EPERM|EROFS|ENOTDIR|EEXIST)/,
    'Ketrel may not write its data file {file}. Check the permissions of the file and its folder.',
  ],
  [
    /^SQLITE_IOERR/,
    "Ketrel's data file {file} could not be read or written. Check the disk it lies on.",
  ],
]
