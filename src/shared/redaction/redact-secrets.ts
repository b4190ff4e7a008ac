// Redacts whatever looks like a credential in free text, before it leaves the place where it was
// written: diagnoses, logs, support files. Too much redacted does no harm; a secret let through does.

import { redactPasswordLiterals } from './redact-password-literals'

const REDACTED = '***'
const REDACTED_KEY = '[private key removed]'
const MIN_BARE_SECRET = 4 // shorter ones would be found in every other word

const PEM_KEY =
  /-----BEGIN [A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----[^]*?(?:-----END [A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----|$)/g
// Pasted passwords may hold what a URL would have to encode. Digits up to a slash are a port, and a redacted one
// stays as it is.
const URL_PASSWORD =
  /\b([a-z][a-z0-9+.-]{0,30}:\/\/[^\s/?#:]*:)(?:\*{3}@(?![^\s/?#]*@)|[^\s/?#]*@(?![^\s"'<>]{0,300}@)|(?!\d*[/?#])[^\s"'<>]{0,300}@|[^\s/?#]*@)/gi
const AUTHORIZATION =
  /\b(authorization\s*[:=]\s*)(?:(bearer|basic|token|digest|negotiate)\s+)?[^\s,;"']+/gi
const BEARER = /\b(bearer)\s+[\w.~+/=-]{8,}/gi

// Looking ahead for the word, rather than matching around it, keeps a megabyte of Base64 quick.
const SECRET_WORD =
  '(?:passw(?:or)?d|passphrase|pwd|secret|token|(?:api|access|private)[_-]?key|credential|authorization)'
const NAME_AND_VALUE = new RegExp(
  String.raw`(?<![\w.-])(?<name>(?=[\w.-]*?${SECRET_WORD})[\w.-]+)(?<nameQuote>["']?)` +
    String.raw`(?<separator>\s*[:=]\s*)` +
    String.raw`(?<value>"[^"\\]*(?:\\[^][^"\\]*)*"|'[^'\\]*(?:\\[^][^'\\]*)*'` +
    String.raw`|\[(?:set|empty|left out|omitted)\]|[^\s,;&)\]}]+)`,
  'gi',
)
// No secrets, or the traces of an earlier redaction.
const HARMLESS_BARE = /^(?:yes|no)$/i
const HARMLESS = /^(?:true|false|null|\[set\]|\[empty\]|\[left out\]|\[omitted\]|\*\*\*)$/i

const KNOWN_SHAPES: readonly [shape: RegExp, label: string][] = [
  [/\b(?:AKIA|ASIA|AGPA|AIDA|AROA|AIPA|ANPA|ANVA)[A-Z0-9]{16}\b/g, '[aws key removed]'],
  [/\bsk-or-[\w-]{8,}/g, '[api key removed]'],
  [/\bsk-ant-[\w-]{8,}/g, '[api key removed]'],
  [/\bsk-(?:proj-)?[\w-]{20,}/g, '[api key removed]'],
  [/\bgh[pousr]_[A-Za-z0-9]{20,}/g, '[token removed]'],
  [/\bgithub_pat_\w{20,}/g, '[token removed]'],
  [/\bxox[abprs]-[A-Za-z0-9-]{10,}/g, '[token removed]'],
  [/\bAIza[\w-]{30,}/g, '[api key removed]'],
]
// Three parts with dots between them. The last two are optional, so that a long text without any is read only once.
const JWT = /\beyJ[\w-]{8,}(\.[\w-]{8,}\.[\w-]{4,})?/g

/** `knownSecrets` are the values of the matter at hand, such as the connection's own password. */
export function redactSecrets(text: string, knownSecrets: readonly string[] = []): string {
  if (!text) return text
  let redacted = text.replace(PEM_KEY, REDACTED_KEY)
  // Before the patterns: they may end in the middle of a password, and its rest would not be found.
  for (const form of writtenForms(knownSecrets)) redacted = redacted.replaceAll(form, REDACTED)
  redacted = redacted
    .replace(URL_PASSWORD, `$1${REDACTED}@`)
    .replace(AUTHORIZATION, (_, head: string, scheme?: string) =>
      scheme ? `${head}${scheme} ${REDACTED}` : head + REDACTED,
    )
    .replace(BEARER, `$1 ${REDACTED}`)
  redacted = redactPasswordLiterals(redacted).replace(NAME_AND_VALUE, redactValue)
  for (const [shape, label] of KNOWN_SHAPES) redacted = redacted.replace(shape, label)
  return redacted.replace(JWT, (token, rest?: string) => (rest ? '[jwt removed]' : token))
}

/** Whether a text has the form of a secret, whatever it is called. */
export function looksLikeSecret(text: string): boolean {
  const shapes = [PEM_KEY, URL_PASSWORD, BEARER, JWT, ...KNOWN_SHAPES.map(([shape]) => shape)]
  return shapes.some((shape) => text.search(shape) >= 0)
}

export function containsSecret(text: string, knownSecrets: readonly string[] = []): boolean {
  return redactSecrets(text, knownSecrets) !== text
}

function redactValue(pair: string, ...match: unknown[]): string {
  const { name, nameQuote, separator, value } = match.at(-1) as Record<string, string>
  const quote = /^["']/.exec(value!)?.[0]
  if (HARMLESS_BARE.test(value!) || HARMLESS.test(value!.replace(/^["']|["']$/g, ''))) return pair
  const newQuote = quote ?? (nameQuote === '"' ? '"' : '')
  return name! + nameQuote! + separator! + newQuote + REDACTED + newQuote
}

/** As the secrets stand in text, in a URL, in JSON and in SQL. */
function writtenForms(secrets: readonly string[]): string[] {
  const forms = secrets
    .filter((secret) => secret.length >= MIN_BARE_SECRET)
    .flatMap((secret) => [
      secret,
      encodeURIComponent(secret.replace(/\p{Surrogate}/gu, '\uFFFD')), // half a pair has no such form
      JSON.stringify(secret).slice(1, -1),
      secret.replaceAll("'", "''"),
    ])
  // A secret that is part of another one must not tear it apart.
  return [...new Set(forms)].sort((a, b) => b.length - a.length)
}
