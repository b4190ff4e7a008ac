// May this text be kept as a note? The page asks while the user writes, and the application again before it
// stores anything. Above all, no note may hold a password or a key: every later chat would send it away.

import { containsSecret } from '../redaction/redact-secrets'
import type { MemoryNote } from './memory-notes'

export const MEMORY_MAX_CHARS = 500
export const MEMORY_MAX_NOTES = 100 // of one connection

const EMPTY = 'Write a note first.'
const LONG = `A note can be at most ${MEMORY_MAX_CHARS} characters.`
const SECRET = "Memory can't hold passwords or keys."
const DUPLICATE = 'Already remembered.'
const FULL = `This database already has ${MEMORY_MAX_NOTES} notes. Forget one first.`

export type MemoryTextCheck =
  { readonly ok: true; readonly text: string } | { readonly ok: false; readonly error: string }

/** `selfId` names the note that is being edited; `secrets` are those of its connection. */
export function checkMemoryText(
  text: string,
  existing: readonly Pick<MemoryNote, 'id' | 'text'>[] = [],
  {
    selfId,
    secrets = [],
  }: {
    readonly selfId?: string | undefined
    readonly secrets?: readonly string[] | undefined
  } = {},
): MemoryTextCheck {
  const refused = (error: string) => ({ ok: false, error }) as const
  const note = normalizeMemoryText(text)
  if (note === '') return refused(EMPTY)
  if (note.length > MEMORY_MAX_CHARS) return refused(LONG)
  if (memoryHasSecret(note, secrets)) return refused(SECRET)
  const others = existing.filter(({ id }) => id !== selfId)
  const key = note.toLowerCase()
  if (others.some((other) => normalizeMemoryText(other.text).toLowerCase() === key)) {
    return refused(DUPLICATE)
  }
  if (selfId === undefined && others.length >= MEMORY_MAX_NOTES) return refused(FULL)
  return { ok: true, text: note }
}

function normalizeMemoryText(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}

const SHORTEST_SECRET = 4 // a shorter one would be found everywhere
const SECRET_WORD =
  '(?:password|passwd|pwd|passphrase|secret|token|api[_-]?key|access[_-]?key|private[_-]?key|credential)'
const VALUE = String.raw`(?<value>"[^"]*"|'[^']*'|\S+)`

/** As in `db_password = …`. Looking ahead for the word keeps a long run of letters quick. */
const NAME_VALUE = new RegExp(
  String.raw`(?<![\w.-])(?=[\w.-]*?${SECRET_WORD})[\w.-]+\s*[:=]\s*${VALUE}`,
  'gi',
)
/** As in "the password for reports is …". */
const PROSE_SECRET = new RegExp(
  String.raw`\b(?:pw|api key|${SECRET_WORD})\b(?:\s+[^\s:=]+){0,4}?(?:\s+is\s+|\s*[:=]\s*)${VALUE}`,
  'gi',
)

function memoryHasSecret(text: string, secrets: readonly string[]): boolean {
  if (secrets.some((secret) => secret.length >= SHORTEST_SECRET && text.includes(secret)))
    return true
  const values = [...text.matchAll(NAME_VALUE), ...text.matchAll(PROSE_SECRET)]
  if (values.some(({ groups }) => looksLikeCredential(groups!.value!))) return true
  return containsSecret(text.replace(NAME_VALUE, ' '))
}

/** Whether the text beside a word like "password" is a secret, and not an ordinary word or a column's name. */
function looksLikeCredential(value: string): boolean {
  if (/^(["']).*\1$/.test(value) && value.length > 1) return value.length - 2 >= SHORTEST_SECRET
  // eslint-disable-next-line regexp/no-super-linear-move -- a note has at most 500 characters
  const bare = value.replace(/^["']/, '').replace(/["']?[.,;:)]*$/, '')
  if (bare.length < 6 || /^[a-z][a-z\d]*(?:[_.][a-z\d]+)+$/.test(bare)) return false
  if (/^[a-z\d]{12,}$/i.test(bare)) return true
  return /\d|[^\w.-]/.test(bare) || (/[a-z]/.test(bare) && /[A-Z]/.test(bare))
}
