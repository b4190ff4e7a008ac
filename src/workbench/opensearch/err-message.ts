import { errorText } from '../../shared/errors/error-text'

/** A failure's sentence, without the word that only says it is one. */
export function errMessage(error: unknown): string {
  return errorText(error).replace(/^error:\s*/i, '')
}
