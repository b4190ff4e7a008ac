import { errMessage } from './err-message'

/**
 * What a failed run reads like. A cancelled one has done what the user asked, unless it writes: the cluster goes on
 * with a write when nobody waits for the answer.
 */
export function runFailure(error: unknown, { isWrite = false } = {}): string {
  const message = errMessage(error)
  const isCancelled = /request cancelled/i.test(message)
  const text = isCancelled ? 'Request cancelled' : message
  const mayGoOn = isWrite && (isCancelled || /timed out/i.test(message))
  return mayGoOn ? `${text}. The cluster may still carry it out.` : text
}
