// What was asked for within a transaction, and had to wait, must not run when that has ended with its connection, or the
// user has rolled it back: by itself it would be saved at once.

import type { Session } from '../session/session'

export const TRANSACTION_ENDED =
  'The transaction in which it would have run has ended with its connection.'

type OfTransaction = Pick<Session, 'txnState' | 'connectionGen'>

export function hasLostTransaction(askedIn: OfTransaction, now: OfTransaction): boolean {
  return askedIn.txnState !== 'none' && askedIn.connectionGen !== now.connectionGen
}

let undone = { why: '' } // another one for each transaction

/** SQL that was run before, and has not begun by now, is not sent any more, whether the transaction was open yet or not. */
export function noteUndoneTransaction(why: string): void {
  undone = { why }
}

/** Returns the reason if a transaction has been undone since. */
export function watchTransaction(): () => string | undefined {
  const before = undone
  return () => (undone === before ? undefined : undone.why)
}
