// The worker's error reply as an error of this process, and what may be read from it afterwards.

import { ConnectionLostError } from '../../shared/errors/connection-lost'
import { errorWithLoss } from '../../shared/errors/loss'
import type { WorkerError } from '../../shared/protocol/worker-response'

/** Carries the codes of the original error, from which a failed connect is diagnosed. */
export function workerFailure(reply: WorkerError): Error {
  const { message, info, fatal, txnLost, unanswered } = reply
  if (!fatal) {
    return Object.assign(errorWithLoss(message, unanswered && 'dropped'), info)
  }
  const { name: _, ...codes } = info ?? {}
  const lost = Object.assign(new ConnectionLostError(message), codes)
  if (txnLost) lost.txnLost = true
  return lost
}

/** As the worker has judged, which knows the driver's error and not only its words. */
export function isLostConnection(failure: unknown): failure is ConnectionLostError {
  return failure instanceof ConnectionLostError
}

export function isTxnLost(failure: unknown): boolean {
  return failure instanceof ConnectionLostError && failure.txnLost === true
}
