// Removes keys and e-mail addresses from what a coding agent prints, before any of it is shown or logged.

const SECRETS: readonly [shape: RegExp, replacement: string][] = [
  [/\b(Bearer)\s+[\w.~+/=-]{8,}/gi, 'Bearer [redacted]'],
  [/\b(?:sk|rk|pk)-[\w-]{12,}/g, '[redacted]'],
  [/\beyJ[\w-]{10,}(?:\.[\w-]*){0,2}/g, '[redacted]'],
  [/(?<![\w.+-])[\w.+-]+@[\w.-]+\.[a-z]{2,}\b/gi, '[redacted]'], // an e-mail address
]
const MAX_LENGTH = 600

/** Removes the secrets, and cuts the text to a length that can be shown. */
export function redactAgentText(text: string): string {
  return withoutSecrets(text).slice(0, MAX_LENGTH)
}

export function withoutSecrets(text: string): string {
  return SECRETS.reduce((rest, [shape, replacement]) => rest.replace(shape, replacement), text)
}
