/**
 * The error for whatever a read-only connection refuses, named in its message.
 */
export class ReadOnlyError extends Error {
  override readonly name = 'ReadOnlyError'

  constructor(what: string) {
    super(`read-only connection: ${what} is not allowed`)
  }
}
