// Bytes that are no text, written so that people can read them: "\x00abc\n".

/**
 * Uses the short escapes that command lines know, so that the text can stand between double quotes. The result is
 * built as bytes, since joining a text for each byte of a large value holds up the worker for a minute.
 */
export function escapeBytes(bytes: Uint8Array): string {
  const escaped = new Uint8Array(LONGEST_ESCAPE * bytes.length)
  let length = 0
  for (const byte of bytes) {
    for (const character of ESCAPES[byte]!) escaped[length++] = character
  }
  return new TextDecoder().decode(escaped.subarray(0, length))
}

export function escapeByte(byte: number): string {
  if (byte === BACKSLASH) return '\\\\'
  const isPrintable = byte >= 0x20 && byte <= 0x7e
  return isPrintable ? String.fromCharCode(byte) : `\\x${byte.toString(16).padStart(2, '0')}`
}

const BACKSLASH = 0x5c
const SHORT_ESCAPES = new Map([
  [0x22, '\\"'],
  [0x0a, '\\n'],
  [0x0d, '\\r'],
  [0x09, '\\t'],
])

const LONGEST_ESCAPE = '\\xff'.length
const ESCAPES = Array.from({ length: 256 }, (_, byte) =>
  new TextEncoder().encode(SHORT_ESCAPES.get(byte) ?? escapeByte(byte)),
)
