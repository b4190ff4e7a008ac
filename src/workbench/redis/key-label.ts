// How a key is named on screen, and what the user types to confirm its loss. A key may hold anything: bytes that
// are no text, line breaks, or nothing at all.

import { displayRedisKey } from '../../shared/redis/wire-key'

/** Returns the key as it can be typed into a field of one line, with escapes for control characters. */
export function typeableKey(key: string): string {
  if (key === '') return '""'
  return displayRedisKey(key).replace(/[\u0000-\u001f\u007f-\u009f\u2028\u2029]/g, (character) => {
    const short = SHORT_ESCAPES.get(character)
    return short ?? `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`
  })
}

const SHORT_ESCAPES = new Map([
  ['\n', '\\n'],
  ['\r', '\\r'],
  ['\t', '\\t'],
])

/** Returns the last part of a key, which names the value in its namespace: "email" for "user:1:email". */
export function lastPart(key: string): string {
  return key.slice(key.lastIndexOf(':') + 1)
}
