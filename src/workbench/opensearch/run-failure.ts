import { errMessage } from './err-message'

/**
 * Returns the message for a failed run. It warns if a write was cancelled or timed out: the cluster goes on with it
 * when nobody waits for the answer.
 */
export function runFailure(error: unknown, { isWrite = false } = {}): string {
  const message = errMessage(error)
  const isCancelled = /request cancelled/i.test(message)
  const text = isCancelled ? 'Request cancelled' : message
  const mayGoOn = isWrite && (isCancelled || /timed out/i.test(message))
  return mayGoOn ? `${text}. The cluster may still carry it out.` : text
}
