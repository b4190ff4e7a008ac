// What a coding agent prints may hold the key that it was refused with, or name its user. Nothing of it is shown
// or kept unread.

const SECRETS: readonly [shape: RegExp, replacement: string][] = [
  [/\b(Bearer)\s+[\w.~+/=-]{8,}/gi, 'Bearer [redacted]'],
  [/\b(?:sk|rk|pk)-[\w-]{12,}/g, '[redacted]'],
  [/\beyJ[\w-]{10,}(?:\.[\w-]*){0,2}/g, '[redacted]'],
  [/(?<![\w.+-])[\w.+-]+@[\w.-]+\.[a-z]{2,}\b/gi, '[redacted]'], // an e-mail address
]
const MAX_LENGTH = 600

/** Short enough to be shown. */
export function redactAgentText(text: string): string {
  return withoutSecrets(text).slice(0, MAX_LENGTH)
}

export function withoutSecrets(text: string): string {
  return SECRETS.reduce((rest, [shape, replacement]) => rest.replace(shape, replacement), text)
}
