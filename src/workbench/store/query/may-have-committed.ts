// A commit failed: are its changes surely not saved? When the connection or the worker died on the way, the
// server may have committed them all the same, and the user must hear that instead of "nothing was saved".

import { classifyFailure, TXN_ROLLED_BACK } from './query-lifecycle'

export function mayHaveCommitted(message: string): boolean {
  if (TXN_ROLLED_BACK.test(message)) return false // it broke before the commit was sent
  const failure = classifyFailure(message, { isWrite: true, commitLike: true })
  return failure.phase === 'unknown' || /^worker (?:exited|request timed out)/.test(message)
}
