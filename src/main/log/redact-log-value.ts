// What a value may say before anybody can read it in a log.

import { beginningOf } from '../../shared/redaction/beginning-of'
import { redactErrorText } from '../../shared/redaction/redact-error-text'

/** Errors are changed in place, so that whoever reads them next finds no secret either. */
export function redactLogValue(value: unknown): unknown {
  if (typeof value === 'string') return redactErrorText(beginningOf(value))
  for (const error of withCauses(value)) redactError(error)
  return value
}

/** An error and what it was caused by; nothing for any other value. */
export function withCauses(value: unknown): Error[] {
  const chain: Error[] = []
  for (let error = value; error instanceof Error && !chain.includes(error); error = error.cause) {
    chain.push(error)
  }
  return chain
}

function redactError(error: Error): void {
  const { message, stack } = error
  const redacted = redactErrorText(message)
  Reflect.set(error, 'message', redacted)
  // The stack begins with the message as it was when the error was made.
  if (stack) Reflect.set(error, 'stack', redactErrorText(stack.replace(message, () => redacted)))
}
