// Did a trigger or a routine of the database write the text of an error? Whoever wrote it may name anybody there, in
// words that nobody can tell from the server's own. So it is for the user alone.

import type { ErrorCode } from './error-code'
import { errorText } from './error-text'
import { isOnlyReading } from './only-reads'

/** What a model reads in place of such a text. */
const WRITTEN_BY_ROUTINE =
  'A trigger or a routine of the database refused it, in words that only the user sees.'

export function isWrittenByRoutine(thrown: unknown): boolean {
  if (typeof thrown !== 'object' || thrown === null) return false
  const { byRoutine, code, errno, routine, file } = thrown as Record<string, unknown>
  return (
    byRoutine === true || // in another process
    errno === SIGNAL_OF_MYSQL ||
    code === 'SQLITE_CONSTRAINT_TRIGGER' ||
    /^exec_stmt_(?:raise|assert)$/.test(String(routine)) || // PL/pgSQL's RAISE and ASSERT
    /^pl(?:py|perl|tcl|v8)/.test(String(file)) // the sources of PL/Python and others
  )
}

const SIGNAL_OF_MYSQL = 1644

/** The code under which the page remembers what it must know of an error later, since it keeps only the message. */
export function codeOfServerText(thrown: unknown): ErrorCode | undefined {
  if (isWrittenByRoutine(thrown)) return 'WRITTEN_BY_ROUTINE'
  return isOnlyReading(thrown) ? 'SERVER_ONLY_READS' : undefined
}

/** The text of an error that may go on to a model, once the values in it are hidden. */
export function serverText(thrown: unknown): string {
  return keptServerText(errorText(thrown), codeOfServerText(thrown))
}

/** The same of an error that was kept with its code. */
export function keptServerText(message: string, code: ErrorCode | undefined): string {
  return code === 'WRITTEN_BY_ROUTINE' ? WRITTEN_BY_ROUTINE : message
}
