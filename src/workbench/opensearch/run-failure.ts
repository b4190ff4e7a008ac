import { hasCode } from '../../shared/errors/error-code'
import { lossOf } from '../../shared/errors/loss'
import { errMessage } from './err-message'

// The cluster, a proxy before it and the socket have no one code for this.
const NO_ANSWER = /timed out|socket hang up|read E[A-Z]+/i

/**
 * Returns the message for a failed run. It warns if a write was cancelled or timed out: the cluster goes on with it
 * when nobody waits for the answer.
 */
export function runFailure(error: unknown, { isWrite = false } = {}): string {
  const isCancelled = hasCode(error, 'REQUEST_CANCELLED')
  const text = isCancelled ? 'Request cancelled' : errMessage(error)
  const isUnanswered =
    hasCode(error, 'REQUEST_TIMED_OUT') || lossOf(error) === 'dropped' || NO_ANSWER.test(text)
  const mayGoOn = isWrite && (isCancelled || isUnanswered)
  return mayGoOn ? `${text.replace(/\.$/, '')}. The cluster may still carry it out.` : text
}

/** Hands on the answer to a change. An error says whether the cluster may still carry it out. */
export async function answerToChange<Answer>(answer: Promise<Answer>): Promise<Answer> {
  try {
    return await answer
  } catch (error) {
    throw new Error(runFailure(error, { isWrite: true }), { cause: error })
  }
}
