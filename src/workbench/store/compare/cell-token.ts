// Turns a cell into a token for comparisons. Two cells are equal when their tokens are, whichever server they
// come from and however it writes a number, a moment or a document.

import { jsonTokens } from '../../../shared/json-text'
import { canonicalDecimal, canonicalFromNumber, decimalWithin } from './canonical-decimal'
import type { CellValue, CompareOptions } from './compare-records'

/** The kind of values that a column holds, judged by its type names on both sides. */
export type ColumnNature = 'text' | 'number' | 'instant' | 'time' | 'json'

export const NULL_TOKEN = '\0null'

export type TextRules = Pick<CompareOptions, 'ignoreCase' | 'trimWhitespace'>

export function cellToken(value: CellValue, nature: ColumnNature, rules: TextRules): string {
  if (value === null || value === undefined) return NULL_TOKEN
  if (typeof value === 'string') return textToken(value, nature, rules)
  if (nature === 'json') return `j:${stableJson(value)}`
  if (typeof value === 'number') return `n:${canonicalFromNumber(value)}`
  if (typeof value === 'bigint') return `n:${value}`
  if (typeof value === 'boolean') return `b:${value}`
  if (value instanceof Date) {
    return `s:${Number.isNaN(value.getTime()) ? 'Invalid Date' : value.toISOString()}`
  }
  if (value instanceof Uint8Array) return `x:${hexadecimal(value)}`
  return `j:${stableJson(value)}`
}

export function tokensEqual(one: string, other: string, tolerance?: string): boolean {
  if (one === other) return true
  if (tolerance === undefined || !one.startsWith('n:') || !other.startsWith('n:')) return false
  return decimalWithin(one.slice(2), other.slice(2), tolerance)
}

/** "t:" and the seconds since 1970, for a moment with its zone. */
export function instantToken(text: string): string | undefined {
  const match =
    /^(\d{4})-(\d\d)-(\d\d)[ T](\d\d):(\d\d):(\d\d)(?:\.(\d{1,9}))?\s*(?:Z|([+-])(\d\d)(?::?(\d\d)(?::?(\d\d))?)?)$/i.exec(
      text.trim(),
    )
  if (!match) return undefined
  const [, year, month, day, hour, minute, second, fraction = '', sign, ...zone] = match
  const days = new Date(0).setUTCFullYear(Number(year), Number(month) - 1, Number(day)) / 86_400_000
  const time = Number(hour) * 3600 + Number(minute) * 60 + Number(second)
  const [hours = 0, minutes = 0, seconds = 0] = zone.map((part) => Number(part ?? 0))
  const offset = (hours * 3600 + minutes * 60 + seconds) * (sign === '-' ? -1 : 1)
  return `t:${days * 86_400 + time - offset}.${fraction.replace(/(?<!0)0+$/, '') || '0'}`
}

// Drops the zeros at the end of a fraction: MySQL writes as many digits as the column has,
// PostgreSQL only those that count.
function withoutFractionZeros(time: string): string {
  return time.replace(/(?<=:\d\d)\.\d+$/, (fraction) => fraction.replace(/(?<!0)\.?0+$/, ''))
}

function textToken(text: string, nature: ColumnNature, rules: TextRules): string {
  if (nature === 'number') {
    const decimal = canonicalDecimal(text)
    if (decimal !== undefined) return `n:${decimal}`
    if (text === 'NaN' || text === 'Infinity' || text === '-Infinity') return `n:${text}`
  } else if (nature === 'instant') {
    const instant = instantToken(text)
    if (instant !== undefined) return instant
  } else if (nature === 'json') {
    const document = stableJsonOfText(text)
    if (document !== undefined) return `j:${document}`
  }
  let shown = nature === 'time' ? withoutFractionZeros(text) : text
  if (rules.trimWhitespace) shown = shown.trim().replace(/\s+/g, ' ')
  if (rules.ignoreCase) shown = shown.toLowerCase()
  return `s:${shown}`
}

/** Writes JSON with its members in one order and each number in one form, so that equal documents have equal texts. */
function stableJson(value: unknown): string {
  if (typeof value === 'number') return canonicalFromNumber(value)
  if (typeof value === 'bigint') return String(value)
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null'
  if (Array.isArray(value)) return `[${value.map(stableJson).join()}]`
  const members = Object.entries(value).map(([name, member]) => [name, stableJson(member)] as const)
  return stableObject(members)
}

/** The same for a document that arrives as text, because a number in it has more digits than JavaScript keeps. */
function stableJsonOfText(text: string): string | undefined {
  try {
    JSON.parse(text)
    const tokens = jsonTokens(text)
    let at = 0
    const readValue = (): string => {
      const token = tokens[at++]!
      if (token === '[') {
        const items: string[] = []
        while (tokens[at] !== ']') {
          if (tokens[at] === ',') at++
          items.push(readValue())
        }
        at++
        return `[${items.join()}]`
      }
      if (token === '{') {
        const members = new Map<string, string>()
        while (tokens[at] !== '}') {
          if (tokens[at] === ',') at++
          const name = JSON.parse(tokens[at]!) as string
          at += 2 // the name and its colon
          members.set(name, readValue())
        }
        at++
        return stableObject([...members])
      }
      if (token.startsWith('"')) return JSON.stringify(JSON.parse(token))
      return canonicalDecimal(token) ?? token
    }
    return readValue()
  } catch {
    return undefined // no document, or nested too deeply
  }
}

function stableObject(members: readonly (readonly [name: string, json: string])[]): string {
  const sorted = members.toSorted(([one], [other]) => (one < other ? -1 : one > other ? 1 : 0))
  return `{${sorted.map(([name, json]) => `${JSON.stringify(name)}:${json}`).join()}}`
}

function hexadecimal(bytes: Uint8Array): string {
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
}
