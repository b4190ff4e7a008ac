// Why could SQLite or DuckDB not open its file? No server is involved.

import { baseName } from '../../../shared/data-files/data-file-kind'
import { ENGINES } from '../../../shared/engines/engine-facts'
import { DUCKDB_ERROR } from '../../../shared/errors/server-answer'
import { type Diagnosis, type Failure, fixes } from './failure'

export function diagnoseFile(failure: Failure): Diagnosis | undefined {
  const { info, message, config } = failure
  const { label } = ENGINES[config.engine]
  const name = `“${baseName(config.database)}”`
  const about = (diagnosis: Omit<Diagnosis, 'field'>): Diagnosis => ({
    ...diagnosis,
    field: 'database',
  })
  const code = info.code === DUCKDB_ERROR ? undefined : info.code
  switch (code?.replace(/^(SQLITE_[A-Z]+)_.*/, '$1') ?? problemInText(message) ?? '') {
    case 'NO_FILE_CHOSEN':
      return about({
        cause: 'file-missing',
        title: 'No file is chosen',
        detail: `A ${label} connection opens a file on this computer.`,
        fixes: ['Choose the database file.'],
      })
    case 'FILE_MISSING':
      return about({
        cause: 'file-missing',
        title: 'The file is gone',
        detail: `There is no file at ${config.database}.`,
        fixes: [
          'If it was moved or renamed, choose it again.',
          'If it is on another drive, connect that first.',
        ],
      })
    case 'SQLITE_NOTADB':
    case 'NOT_A_FILE':
    case 'NO_DATABASE':
      return about({
        cause: 'file-no-database',
        title: `This is not a ${label} database`,
        detail: `${name} holds something else, or it is encrypted.`,
        fixes: ['Choose another file.', 'Encrypted databases must be decrypted first.'],
      })
    case 'SQLITE_BUSY':
    case 'SQLITE_LOCKED':
    case 'LOCKED': {
      const holder = /held in (.+?) \(PID (\d+)\)/.exec(message)
      const program = holder ? `${baseName(holder[1]!)} (process ${holder[2]})` : 'Another program'
      return about({
        cause: 'file-locked',
        title: 'The file is in use',
        detail: `${program} is working with ${name}.`,
        fixes: ['Close it there, or wait until it has finished, and connect again.'],
      })
    }
    case 'SQLITE_CANTOPEN':
    case 'SQLITE_PERM':
    case 'SQLITE_AUTH':
    case 'SQLITE_READONLY':
    case 'EACCES':
    case 'FORBIDDEN':
      return about({
        cause: 'file-forbidden',
        title: 'The file cannot be opened',
        detail: `This computer does not let Ketrel work with ${name}.`,
        fixes: fixes(
          'Check the permissions of the file and of its folder.',
          !config.readOnly && 'A file that may only be read can be opened with “Read-only” on.',
          config.engine === 'sqlite' &&
            `If ${name} has a write-ahead log, SQLite must write beside it even to read it: copy it, with the file that ends in “-wal”, to a folder of your own and open the copy.`,
        ),
      })
    case 'SQLITE_CORRUPT':
      return about({
        cause: 'file-damaged',
        title: 'The database is damaged',
        detail: `Parts of ${name} cannot be read.`,
        fixes: [
          'Make a copy before you try anything else.',
          'Restore a backup, or save what can be read with “sqlite3 … .recover”.',
        ],
      })
    case 'SQLITE_IOERR':
      return about({
        cause: 'file-unreadable',
        title: 'The drive reports an error',
        detail: `${name} could not be read.`,
        fixes: ['Check that the drive or network folder is still connected.'],
      })
    case 'OTHER_VERSION':
      return about({
        cause: 'file-version',
        title: 'The file is from another version of DuckDB',
        detail: `Ketrel’s DuckDB cannot read the format of ${name}.`,
        fixes: [
          'Write it anew with the DuckDB that made it: EXPORT DATABASE, or ATTACH with an older STORAGE_VERSION.',
        ],
      })
  }
}

// DuckDB's errors have no codes but the one that we give to all of them, so their text has to do.
const PROBLEMS: readonly [text: RegExp, problem: string][] = [
  [/(?:database|directory) does not exist$/, 'FILE_MISSING'],
  [/not a valid DuckDB database|Is a directory/i, 'NO_DATABASE'],
  [/Could not set lock on file|being used by another process/i, 'LOCKED'],
  [/Permission denied/i, 'FORBIDDEN'],
  [/with version number|storage version|newer version of DuckDB/i, 'OTHER_VERSION'],
]

function problemInText(message: string): string | undefined {
  return PROBLEMS.find(([text]) => text.test(message))?.[1]
}
