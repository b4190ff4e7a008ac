import { hasCode } from '../../shared/errors/error-code'
import { errMessage } from './err-message'

// The cluster, or a proxy before it, has no one code for this.
const TIMED_OUT_THERE = /timed out/i

/**
 * Returns the message for a failed run. It warns if a write was cancelled or timed out: the cluster goes on with it
 * when nobody waits for the answer.
 */
export function runFailure(error: unknown, { isWrite = false } = {}): string {
  const isCancelled = hasCode(error, 'REQUEST_CANCELLED')
  const text = isCancelled ? 'Request cancelled' : errMessage(error)
  const isTimedOut = hasCode(error, 'REQUEST_TIMED_OUT') || TIMED_OUT_THERE.test(text)
  const mayGoOn = isWrite && (isCancelled || isTimedOut)
  return mayGoOn ? `${text}. The cluster may still carry it out.` : text
}
