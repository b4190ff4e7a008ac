// Writes numbers so that two texts are equal exactly when the numbers are: 1.50, +1.5 and 15e-1 all become
// 1.5. No digit goes through a floating-point number unless it came from one.

/** Undefined for a text that is no number. */
export function canonicalDecimal(text: string): string | undefined {
  // Most numbers come this way already, and long comparisons read millions of them.
  if (/^(?:0|-?[1-9]\d*)$/.test(text)) return text
  const trimmed = text.trim()
  const plain = /^([+-]?)(?:(\d+)(?:\.(\d*))?|\.(\d+))$/.exec(trimmed)
  if (plain) {
    const [, sign, whole = '', fraction = plain[4] ?? ''] = plain
    return joined(sign === '-', whole, fraction)
  }
  if (!/^[+-]?(?:\d+(?:\.\d*)?|\.\d+)e[+-]?\d+$/i.test(trimmed)) return undefined
  const value = Number(trimmed)
  return Number.isFinite(value) ? canonicalFromNumber(value) : undefined
}

export function canonicalFromNumber(value: number): string {
  if (value === 0) return '0'
  const text = String(value)
  if (Number.isSafeInteger(value)) return text
  const exponent = /^(-?)(\d)(?:\.(\d+))?e([+-]\d+)$/.exec(text)
  if (!exponent) return Number.isFinite(value) ? (canonicalDecimal(text) ?? text) : text
  const [, sign, first = '', rest = '', power] = exponent
  if (Number(power) < 0) return `${sign}0.${'0'.repeat(-Number(power) - 1)}${first}${rest}`
  return `${sign}${first}${rest.padEnd(Number(power), '0')}`
}

/** Whether two canonical decimals differ by at most a third one. NaN and the infinities equal only themselves. */
export function decimalWithin(one: string, other: string, tolerance: string): boolean {
  const parts = [one, other, tolerance].map((decimal) => /^(-?\d+)(?:\.(\d+))?$/.exec(decimal))
  const scale = Math.max(...parts.map((part) => part?.[2]?.length ?? 0))
  const [a, b, most] = parts.map(
    (part) => part && BigInt(part[1]! + (part[2] ?? '').padEnd(scale, '0')),
  )
  if (a == null || b == null || most == null) return one === other
  const distance = a > b ? a - b : b - a
  return distance <= most
}

function joined(isNegative: boolean, whole: string, fraction: string): string {
  const digits = whole.replace(/^0+(?=\d)/, '') || '0'
  const decimals = fraction.replace(/(?<!0)0+$/, '')
  const text = decimals === '' ? digits : `${digits}.${decimals}`
  return isNegative && text !== '0' ? `-${text}` : text
}
