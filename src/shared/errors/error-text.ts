// The sentence of a failure, for the user. Whatever was thrown has one, even if it is no Error.

export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
