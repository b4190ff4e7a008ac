/** The server's message, and its detail when it gave one. */
export function messageWithDetail(error: unknown): string {
  if (!(error instanceof Error)) return String(error)
  const { detail } = error as { detail?: unknown }
  return detail ? `${error.message} — ${String(detail)}` : error.message
}

/** Without the full stop, so that a sentence can go on. */
export function serverErrorText(error: unknown): string {
  return messageWithDetail(error).replace(/(?<![.\s])[.\s]+$/, '')
}
