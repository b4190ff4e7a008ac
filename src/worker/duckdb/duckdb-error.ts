// DuckDB's messages as the user reads them.

import { baseName } from '../../shared/data-files/data-file-kind'
import { singleQuoted } from '../../shared/engines/text-literals'
import { errorText } from '../../shared/errors/error-text'
import { DUCKDB_ERROR } from '../../shared/errors/server-answer'
import { NOT_UTF8 } from '../../shared/imports/read-utf8'
import { CANCELLED_BY_USER } from '../statement-refusals'

export function friendlyError(error: unknown): string {
  const message = errorText(error)
  if (/^interrupt error/i.test(message)) return CANCELLED_BY_USER
  const otherEncoding = /CSV Error on Line: (\d+)\n.*not utf-8 encoded/s.exec(message)
  if (otherEncoding) return `line ${otherEncoding[1]}: ${NOT_UTF8}`
  const separation = separationError(message)
  if (separation) return separation
  if (ONLY_READ.test(message)) return ONLY_READ_HELP
  if (/file system operations are disabled/i.test(message)) return OPEN_FIRST
  return message.replace(/^(?:\w+ )?Error: /, '').trim() || message
}

/**
 * Says in which line DuckDB could not separate the cells, and what helps. Its own message has twenty lines. Undefined
 * for any other error, and for a statement that has tried it.
 */
function separationError(message: string): string | undefined {
  const [told = '', options = ''] = message.split('\nPossible fixes:')
  const line = /CSV Error on Line: (\d+)/.exec(told)?.[1]
  const reason = told.trim().split('\n').at(-1)!.replace(/\.$/, '')
  const path = / file = (.+)/.exec(options)?.[1]
  if (!line || !path || !/quote|Number of Columns/.test(reason)) return undefined
  if (/strict_mode = false/.test(options)) return undefined
  const help = `FROM read_csv(${singleQuoted(path)}, strict_mode = false)`
  return `Line ${line} of ${baseName(path)}: ${reason}. To read the file all the same, use ${help}`
}

/** What DuckDB says of a change to a database file, and to the view that shows a data file. */
const ONLY_READ =
  /attached in read-only mode|^(?:\w+ Error: )?(?:Can only (?:update|delete from) base table|.+ is not an table$)/i

const ONLY_READ_HELP =
  'Files, views and attached databases are only read, never changed. To change values, make a copy with ' +
  'CREATE TEMP TABLE … AS SELECT …, change it, and export its rows.'

const OPEN_FIRST =
  'A statement cannot read files by itself. Open the file with “Open Data File…” in the File menu, and it becomes a table.'

/**
 * Says which of the session's files is gone; undefined for any other error. DuckDB takes a missing file for
 * a folder and names that in its message.
 */
export function missingFileError(error: unknown, files: readonly string[]): string | undefined {
  const plain = (path: string) => path.replaceAll('\\', '/') // Windows writes either
  const message = plain(errorText(error))
  const path = files.find((file) => message.includes(`Cannot access file "${plain(file)}/**/`))
  return path === undefined ? undefined : noLongerAt(path)
}

export function noLongerAt(path: string): string {
  return `${baseName(path)} is no longer at ${path}. Put it back, or open it where it is now.`
}

/** Marks an error as DuckDB's own, so that no wording of it passes for a lost connection. */
export function duckdbError(message: string, cause?: unknown): Error {
  return Object.assign(new Error(message, { cause }), { code: DUCKDB_ERROR })
}
