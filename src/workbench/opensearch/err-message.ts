import { errorText } from '../../shared/errors/error-text'

/** Returns the message of a failure, without an "Error:" in front. */
export function errMessage(error: unknown): string {
  return errorText(error).replace(/^error:\s*/i, '')
}
