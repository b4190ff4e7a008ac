// A change was sent and a failure came back: was the change saved? And the sentences that say so.

import { lossOf } from './loss'

const MAYBE_APPLIED = 'may or may not have been applied'

/** The connection died, and an open transaction with it. */
export const TRANSACTION_LOST =
  'Connection lost during an open transaction — the transaction was rolled back by the server ' +
  'and nothing was re-run.'

/** The connection died after a statement was sent that may change something. */
export const NOT_RERUN = `Connection lost — the statement was not re-run; it ${MAYBE_APPLIED}.`

/** The connection had died before the statement was sent. */
export const NOT_SENT = 'The connection was lost before anything was sent, so nothing was changed.'

/** The worker died, or stayed silent, while a file was imported: its COMMIT may have been on its way. */
export const IMPORT_UNANSWERED =
  `The import broke off without an answer; its rows ${MAYBE_APPLIED}. Check whether they are there ` +
  'before you import them again.'

/** Ends the message of an edit batch that was undone. */
export const NOTHING_SAVED = 'Nothing was saved.'

/**
 * Whether the changes of a failed commit may be saved all the same, since the connection or the worker died
 * on the way. The user must then hear that instead of "nothing was saved".
 */
export function mayHaveCommitted(thrown: unknown): boolean {
  const loss = lossOf(thrown)
  return loss !== undefined && loss !== 'undone' // then it broke before the commit was sent
}

/** Removes "Nothing was saved." from the end of a message, for use below a heading that says it already. */
export function withoutNothingSaved(message: string): string {
  return message.endsWith(NOTHING_SAVED)
    ? message.slice(0, -NOTHING_SAVED.length).trimEnd()
    : message
}
