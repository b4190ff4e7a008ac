// The sentence of a failure, for the user. A call over the bridge fails with nothing but this sentence.
export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
