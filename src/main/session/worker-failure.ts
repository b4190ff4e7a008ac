// The worker's error reply as an error of this process, and what may be read from it afterwards.

import { ConnectionLostError } from '../../shared/errors/connection-lost'
import { withNotices } from '../../shared/errors/failure-notices'
import { errorWithLoss } from '../../shared/errors/loss'
import type { WorkerError } from '../../shared/protocol/worker-response'

/** Makes an error of the worker's reply. It carries the codes of the original error, which explain a failed connect. */
export function workerFailure(reply: WorkerError): Error {
  const { message, info, fatal, txnLost, unsent, unanswered, maybeApplied, notices } = reply
  if (!fatal) {
    const loss = unanswered ? 'dropped' : maybeApplied && 'maybe-applied'
    return withNotices(Object.assign(errorWithLoss(message, loss), info), notices)
  }
  const { name: _, ...codes } = info ?? {}
  const lost = Object.assign(new ConnectionLostError(message), codes)
  if (txnLost) lost.txnLost = true
  if (unsent) lost.unsent = true
  return lost
}

/** For a request that finds no session to run in. */
export function neverSent(): Error {
  return Object.assign(new ConnectionLostError('the connection was closed'), { unsent: true })
}

/** Whether the worker, which knows the driver's error and not only its message, found the connection lost. */
export function isLostConnection(failure: unknown): failure is ConnectionLostError {
  return failure instanceof ConnectionLostError
}

export function isUnsent(failure: unknown): boolean {
  return failure instanceof ConnectionLostError && failure.unsent === true
}

export function isTxnLost(failure: unknown): boolean {
  return failure instanceof ConnectionLostError && failure.txnLost === true
}
