const ROW_BYTES = 16
const PAIRS_WIDTH = 39 // of a full row, so that the characters after it stand below one another
const PAIRS = Array.from({ length: 256 }, (_, byte) => hex(byte, 2))

/** Writes sixteen bytes a line: the place of the first, the bytes themselves, and the characters that they would be. */
export function hexDump(bytes: Uint8Array): string {
  const lines: string[] = []
  for (let start = 0; start < bytes.length; start += ROW_BYTES) {
    let pairs = ''
    let text = ''
    for (let at = start; at < Math.min(start + ROW_BYTES, bytes.length); at++) {
      const byte = bytes[at]!
      if (at > start && at % 2 === 0) pairs += ' '
      pairs += PAIRS[byte]
      text += byte >= 0x20 && byte <= 0x7e ? String.fromCharCode(byte) : '.'
    }
    lines.push(`${hex(start, 8)}  ${pairs.padEnd(PAIRS_WIDTH)}  ${text}`)
  }
  return lines.join('\n')
}

function hex(number: number, digits: number): string {
  return number.toString(16).padStart(digits, '0')
}
