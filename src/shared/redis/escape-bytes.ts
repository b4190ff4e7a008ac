// Bytes that are no text, written so that people can read them: "\x00abc\n".

/** With the short escapes that command lines know, so that the text can stand between double quotes. */
export function escapeBytes(bytes: Uint8Array): string {
  return Array.from(bytes, (byte) => SHORT_ESCAPES.get(byte) ?? escapeByte(byte)).join('')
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
