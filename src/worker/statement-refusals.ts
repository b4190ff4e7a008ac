// What a driver answers to a statement that it will not run or that was stopped, worded alike for every
// engine: the page tells a cancelled statement from a failed one by these words.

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
export const READ_ONLY_SWITCHED_MESSAGE =
  'Read-only connection: this transaction was switched to read-write, so it has been rolled back.'
export const READ_ONLY_WROTE_MESSAGE =
  'Read-only connection: this statement changes the database, so its transaction has been rolled back.'

export type PreparedWrite = 'edit batch' | 'Safe Run' | 'structure change' | 'import'

/** What was prepared before a reconnect may no longer fit the session that is open now. */
export function assertSameGeneration(what: PreparedWrite, given: number, current: number): void {
  if (given === current) return
  throw new Error(
    `connection generation mismatch: ${what} is for generation ${given}, current is ${current}`,
  )
}
