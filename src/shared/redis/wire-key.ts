// How the bytes of a Redis key travel as a text, so that a screen can send back exactly the key that it
// was shown. A key that is a text stays as it is. Any other begins with NUL, and its bytes are escaped.

import { escapeByte } from './escape-bytes'
import { tryUtf8 } from './utf8'

const MARK = '\0'

export function encodeKey(bytes: Uint8Array): string {
  const text = bytes[0] === 0 ? null : tryUtf8(bytes)
  return text ?? MARK + Array.from(bytes, escapeByte).join('')
}

/** Throws when a binary key is misspelt, since it would then name another key. */
export function decodeKey(key: string): string | Uint8Array {
  if (!isBinaryKey(key)) return key
  const escaped = key.slice(MARK.length)
  const parts = escaped.match(/\\\\|\\x[\da-fA-F]{2}|[ -[\]-~]/g) ?? []
  if (parts.join('') !== escaped) throw new Error('malformed binary key')
  return Uint8Array.from(parts, (part) =>
    part.length === 4 ? Number.parseInt(part.slice(2), 16) : part.charCodeAt(0),
  )
}

export function isBinaryKey(key: string): boolean {
  return key.startsWith(MARK)
}

/** For people: a binary key without its mark. */
export function displayRedisKey(key: string): string {
  return isBinaryKey(key) ? key.slice(MARK.length) : key
}

/** The key that a person names with the escapes of `displayRedisKey`; undefined where one is misspelt. */
export function readEscapedKey(text: string): string | undefined {
  const parts = text.match(/\\\\|\\x[\da-fA-F]{2}|[^\\]/gu) ?? []
  if (parts.join('') !== text) return undefined
  const bytes = parts.flatMap((part) =>
    part.startsWith('\\x')
      ? [Number.parseInt(part.slice(2), 16)]
      : [...new TextEncoder().encode(part === '\\\\' ? '\\' : part)],
  )
  return encodeKey(Uint8Array.from(bytes))
}
