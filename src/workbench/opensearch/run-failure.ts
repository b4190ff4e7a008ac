import { errMessage } from './err-message'

/** What a failed run reads like. A cancelled one has done what the user asked. */
export function runFailure(error: unknown): string {
  const message = errMessage(error)
  return /request cancelled/i.test(message) ? 'Request cancelled' : message
}
