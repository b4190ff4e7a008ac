// Bytes as the texts in which they are stored, shown and typed: \x00ff, lines of hexadecimal pairs, base64.

import { byteSize } from '../../../shared/byte-size'
import { plural } from '../../../shared/plural'

/** Longer values are shown in part and cannot be edited as text. */
export const BYTEA_EDIT_MAX_BYTES = 4096

/** Reads the bytes of a text such as \x00ff; undefined for a text in another form. */
export function byteaToBytes(text: string): Uint8Array | undefined {
  return text.startsWith('\\x') ? bytesOfHex(text.slice(2)) : undefined
}

export function bytesToByteaText(bytes: Uint8Array): string {
  return `\\x${hexPairs(bytes).join('')}`
}

export function byteaSize(text: string): number | undefined {
  return /^\\x(?:[\da-f]{2})*$/i.test(text) ? (text.length - 2) / 2 : undefined
}

export function byteaEditable(text: string | null): boolean {
  return text === null || (byteaSize(text) ?? Infinity) <= BYTEA_EDIT_MAX_BYTES
}

export function bytesToBase64(bytes: Uint8Array): string {
  return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''))
}

export function base64ToBytes(text: string): Uint8Array | undefined {
  const packed = text.replace(/\s/g, '')
  if (packed.length % 4 !== 0 || !/^[a-z\d+/]*={0,2}$/i.test(packed)) return undefined
  try {
    return Uint8Array.from(atob(packed), (char) => char.charCodeAt(0))
  } catch {
    return undefined
  }
}

/** Reads typed hexadecimal pairs. There may be blanks between them, and \x or 0x in front. */
export function parseHexInput(text: string): Uint8Array | undefined {
  return bytesOfHex(text.replace(/\s/g, '').replace(/^\\x/i, '').replace(/^0x/i, ''))
}

export function formatHexView(bytes: Uint8Array): string {
  const pairs = hexPairs(bytes)
  const lines: string[] = []
  for (let at = 0; at < pairs.length; at += 16) lines.push(pairs.slice(at, at + 16).join(' '))
  return lines.join('\n')
}

export function formatByteSize(count: number): string {
  if (count < 1024) return `${count} ${plural(count, 'byte')}`
  return byteSize(count, { units: ['KB', 'MB'], decimals: () => 1 })
}

function bytesOfHex(digits: string): Uint8Array | undefined {
  if (digits.length % 2 !== 0 || !/^[\da-f]*$/i.test(digits)) return undefined
  const bytes = new Uint8Array(digits.length / 2)
  for (let at = 0; at < bytes.length; at++) {
    bytes[at] = Number.parseInt(digits.slice(at * 2, at * 2 + 2), 16)
  }
  return bytes
}

function hexPairs(bytes: Uint8Array): string[] {
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0'))
}
