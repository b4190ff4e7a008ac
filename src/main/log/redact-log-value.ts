// Removes secrets from a value before it gets into the log, where anybody may read it.

import { beginningOf } from '../../shared/redaction/beginning-of'
import { redactErrorText } from '../../shared/redaction/redact-error-text'

/** Errors are changed in place, so that whoever reads them next finds no secret either. */
export function redactLogValue(value: unknown): unknown {
  if (typeof value === 'string') return redactErrorText(beginningOf(value))
  for (const error of withCauses(value)) redactError(error)
  return value
}

/** Returns an error and all its causes; nothing for any other value. */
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
