// The worker's error reply as an error of this process, and what may be read from it afterwards.

import { ConnectionLostError, isConnectionLostError } from '../../shared/errors/connection-lost'
import { errorInfoOf } from '../../shared/errors/error-info'
import { isServerAnswer } from '../../shared/errors/server-answer'
import type { WorkerError } from '../../shared/protocol/worker-response'

/** Carries the codes of the original error, from which a failed connect is diagnosed. */
export function workerFailure({ message, info, fatal, txnLost }: WorkerError): Error {
  if (!fatal) return Object.assign(new Error(message), info)
  const { name: _, ...codes } = info ?? {}
  const lost = Object.assign(new ConnectionLostError(message), codes)
  if (txnLost) lost.txnLost = true
  return lost
}

export function isLostConnection(failure: unknown): failure is Error {
  if (!(failure instanceof Error) || isServerAnswer(errorInfoOf(failure))) return false
  return isConnectionLostError(failure)
}

export function isTxnLost(failure: unknown): boolean {
  return failure instanceof ConnectionLostError && failure.txnLost === true
}
