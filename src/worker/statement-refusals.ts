// What does the user read when a driver will not run a statement, or when one was stopped? It is worded here, so
// that it is the same for every engine.

import { errorWithCode, type ErrorCode } from '../shared/errors/error-code'

export const CANCELLED_BY_USER = 'canceling statement due to user request'
export const STOPPED_BY_TIMEOUT = 'canceling statement due to statement timeout'
export const PARAMS_NEED_ONE_STATEMENT = 'bind parameters need a single statement'
export const EXPLAIN_NEEDS_ONE_STATEMENT = 'Explain takes exactly one statement.'
export const EXPORT_NEEDS_ONE_STATEMENT = 'Export takes exactly one statement.'
export const EXPORT_NEEDS_ROWS = 'Export needs a statement that returns rows.'
export const EXPORT_WOULD_WRITE_AGAIN =
  'Exporting all rows would run this statement again, and it calls a function that may write. ' +
  'Export the loaded rows instead.'
export const AI_NEEDS_ONE_STATEMENT = 'rejected: AI queries must be a single SQL statement'
export const ONLY_READS_HERE = 'rejected: only read-only statements are allowed here'
export const TRANSACTION_ABORTED =
  'The current transaction has failed (aborted). Roll it back before running this.'
export const ONE_SESSION_IN_USE =
  'This login may open only one session, and your transaction has it. Commit or roll back first.'
export const NO_SESSION_BESIDE =
  'No second session could be opened beside your transaction, which goes on. Try again, or commit or roll back first.'
export const WAITS_FOR_SIDE_READ = {
  severity: 'NOTICE',
  message:
    'This login may open only one session, in which Ketrel still reads the database. The statement comes next.',
}
export const READ_ONLY_SWITCHED_MESSAGE =
  'Read-only connection: this transaction was switched to read-write, so it has been rolled back.'
export const READ_ONLY_WROTE_MESSAGE =
  'Read-only connection: this statement changes the database, so its transaction has been rolled back.'

const STOP_CODES: Readonly<Record<string, ErrorCode>> = {
  [CANCELLED_BY_USER]: 'STATEMENT_CANCELLED',
  [STOPPED_BY_TIMEOUT]: 'STATEMENT_TIMED_OUT',
}

/** The error of a statement that was stopped for one of the reasons above, or for another one. */
export function stoppedError(reason: string, cause?: unknown): Error {
  const code = STOP_CODES[reason]
  return code ? errorWithCode(code, reason, { cause }) : new Error(reason, { cause })
}

/** To be called before a statement is sent: a cancel may have hit only what was run to prepare it. */
export function assertNotCancelled({ isCancelled }: { readonly isCancelled: boolean }): void {
  if (isCancelled) throw stoppedError(CANCELLED_BY_USER)
}

export type PreparedWrite = 'edit batch' | 'Safe Run' | 'structure change' | 'import'

/** What was prepared before a reconnect may no longer fit the session that is open now. */
export function assertSameGeneration(what: PreparedWrite, given: number, current: number): void {
  if (given === current) return
  throw new Error(
    `The connection was opened anew after this ${what} was prepared, so nothing was changed. ` +
      'Look at the present data, and start it again.',
  )
}

/** Why a session is lost that the server may still take for open. */
export function hungUp(silentMs: number): string {
  return `Ketrel hung up, because the server had not answered for ${Math.round(silentMs / 1_000)} s`
}
