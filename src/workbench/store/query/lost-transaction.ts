// What was asked for within a transaction, and had to wait, must not run when that has ended with its connection, or the
// user has rolled it back: by itself it would be saved at once.

import type { Session } from '../session/session'

export const TRANSACTION_ENDED =
  'The transaction in which it would have run has ended with its connection.'

type OfTransaction = Pick<Session, 'txnState' | 'connectionGen'>

export function hasLostTransaction(askedIn: OfTransaction, now: OfTransaction): boolean {
  return askedIn.txnState !== 'none' && askedIn.connectionGen !== now.connectionGen
}

let rollbacks = 0

/** For the button: SQL that was run before it was pressed, and has not begun by then, is not sent any more. */
export function noteRollback(): void {
  rollbacks++
}

/** Returns whether the user has rolled back since. */
export function watchRollback(): () => boolean {
  const before = rollbacks
  return () => rollbacks !== before
}
