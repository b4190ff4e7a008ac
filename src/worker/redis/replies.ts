// Reads the replies of Redis, which are bytes, lists, and texts for numbers.

export function asList(reply: unknown): unknown[] {
  return Array.isArray(reply) ? reply : []
}

/** Empty for what is no text. */
export function asText(reply: unknown): string {
  return asTextOrNull(reply) ?? ''
}

export function asTextOrNull(reply: unknown): string | null {
  if (reply instanceof Uint8Array) return Buffer.from(reply).toString()
  return typeof reply === 'string' ? reply : null
}

/** Rounded; null for what is no number. */
export function asNumber(reply: unknown): number | null {
  const text = asTextOrNull(reply)
  const number = text?.trim() ? Math.round(Number(text)) : Number.NaN
  return Number.isFinite(number) ? number : null
}

export function asBytes(reply: unknown): Buffer {
  return Buffer.isBuffer(reply) ? reply : Buffer.from(asText(reply))
}

/** Groups a list into pairs, such as the names and values of a hash. */
export function pairsOf(reply: unknown): [name: unknown, value: unknown][] {
  const list = asList(reply)
  return Array.from({ length: Math.floor(list.length / 2) }, (_, pair) => [
    list[2 * pair],
    list[2 * pair + 1],
  ])
}
