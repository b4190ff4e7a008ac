// How is one value of a row written as text? SQL literals, CSV fields and JSON all start from these
// forms, so that a number or a moment reads the same wherever it leaves Ketrel.

/** The shortest digits that read back as the same number; NaN, Infinity and -Infinity by name. */
export function decimalText(value: number): string {
  return String(value)
}

/** Bytes as drivers report them in a column of bytes: \x00ff. */
export function bytesText(bytes: Uint8Array): string {
  return `\\x${Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')}`
}

/** The moment in UTC, with exactly three digits of milliseconds. */
export function dateTimeText(value: Date): string {
  return value.toISOString()
}

/** Compact JSON. Big integers become strings: JSON readers would round their digits. */
export function jsonText(value: unknown): string {
  try {
    return JSON.stringify(value) // several times faster, and refuses big integers
  } catch {
    return JSON.stringify(value, (_key, member: unknown) =>
      typeof member === 'bigint' ? member.toString() : member,
    )
  }
}
