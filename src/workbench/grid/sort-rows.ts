// The order of a SQL result that the user sorts in the grid. Most drivers deliver the server's own text, so
// numbers and times are compared by what their texts mean, long decimals digit by digit.

import type { Row } from '../../shared/results/query-result'
import { isNumericTypeName, isTemporalTypeName } from '../results/column-type-class'

export interface IndexedRow {
  readonly row: Row
  readonly originalIndex: number
}

export type SortDirection = 'asc' | 'desc'
export type SortKind = 'numeric' | 'temporal' | 'bool' | 'text'

export function sortRowsWithIndex(
  rows: readonly Row[],
  { index, direction }: { readonly index: number; readonly direction: SortDirection },
  typeName: string | undefined,
): IndexedRow[] {
  const kind = sortKindFor(typeName)
  return rows
    .map((row, originalIndex) => ({ row, originalIndex, value: quickValue(row[index], kind) }))
    .sort((a, b) => compareCells(a.value, b.value, direction, kind))
}

/** Most numeric texts are short: read once, they compare many times faster and just as exactly. */
function quickValue(value: unknown, kind: SortKind): unknown {
  const isShort = kind === 'numeric' && typeof value === 'string' && value.length <= 15
  return isShort && NUMERIC_TEXT.test(value) ? Number(value) : value
}

export function sortKindFor(typeName = ''): SortKind {
  const base = typeName.trim().toLowerCase()
  if (isNumericTypeName(typeName) || base === 'money') return 'numeric'
  if (isTemporalTypeName(typeName) || /^timestamp\b/.test(base)) return 'temporal'
  return base === 'bool' || base === 'boolean' ? 'bool' : 'text'
}

/** NULL comes last in both directions. */
export function compareCells(
  a: unknown,
  b: unknown,
  direction: SortDirection,
  kind: SortKind = 'text',
): number {
  const isEmpty = a === null || a === undefined
  const isOtherEmpty = b === null || b === undefined
  if (isEmpty || isOtherEmpty) return Number(isEmpty) - Number(isOtherEmpty)
  return compareValues(a, b, kind) * (direction === 'asc' ? 1 : -1)
}

function compareValues(a: unknown, b: unknown, kind: SortKind): number {
  if (typeof a === 'number' && typeof b === 'number') return order(a, b)
  if (typeof a === 'bigint' && typeof b === 'bigint') return order(a, b)
  if (kind === 'numeric' || (typeof a === 'number') !== (typeof b === 'number')) {
    const [first, second] = [textOf(a), textOf(b)]
    if (NUMERIC_TEXT.test(first) && NUMERIC_TEXT.test(second)) {
      return compareNumericText(first, second)
    }
    const [x, y] = kind === 'numeric' ? [floatOf(first), floatOf(second)] : [NaN, NaN]
    if (!Number.isNaN(x) && !Number.isNaN(y)) return order(x, y)
  }
  if (kind === 'temporal' || a instanceof Date || b instanceof Date) {
    const [first, second] = [temporalValue(a), temporalValue(b)]
    if (first !== null && second !== null) {
      // A date keeps milliseconds only; what is finer stands in the texts.
      return order(first, second) || order(textOf(a), textOf(b))
    }
  }
  if (typeof a === 'boolean' && typeof b === 'boolean') return Number(a) - Number(b)
  return COLLATOR.compare(textOf(a), textOf(b))
}

/** Two decimal texts of any length, exactly. */
export function compareNumericText(a: string, b: string): -1 | 0 | 1 {
  const first = digitsOf(a)
  const second = digitsOf(b)
  if (first.sign !== second.sign) return first.sign < second.sign ? -1 : 1
  const size =
    order(first.whole.length, second.whole.length) ||
    order(first.whole, second.whole) ||
    order(first.fraction, second.fraction) // without trailing zeros, text order is number order
  return first.sign < 0 ? (-size as -1 | 0 | 1) : size
}

export function temporalValue(value: unknown): number | null {
  if (value instanceof Date) return value.getTime()
  if (typeof value === 'number') return value
  if (typeof value !== 'string') return null
  const isSpaced = /^\d{4}-/.test(value) && !value.includes('T')
  const time = Date.parse(isSpaced ? isoText(value) : value)
  return Number.isNaN(time) ? null : time
}

/** PostgreSQL writes the offset as "+00", which no browser reads. */
function isoText(text: string): string {
  return text
    .replace(' ', 'T')
    .replace(/([+-]\d{2})$/, (offset, _sign, at: number) => (at > 10 ? `${offset}:00` : offset))
}

function digitsOf(text: string) {
  const trimmed = text.trim()
  const [whole = '', fraction = ''] = trimmed.replace(/^[+-]/, '').split('.')
  const digits = {
    whole: whole.replace(/^0+(?=\d)/, ''),
    fraction: fraction.replace(/0+$/, ''),
  }
  const isZero = /^0*$/.test(digits.whole) && digits.fraction === ''
  return { ...digits, sign: isZero ? 0 : trimmed.startsWith('-') ? -1 : 1 }
}

function order<Value extends string | number | bigint>(a: Value, b: Value): -1 | 0 | 1 {
  return a < b ? -1 : a > b ? 1 : 0
}

function textOf(value: unknown): string {
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}

/** NaN for what is no number, and for NaN itself. */
function floatOf(text: string): number {
  return text.trim() === '' ? NaN : Number(text)
}

const NUMERIC_TEXT = /^\s*[+-]?\d+(?:\.\d+)?\s*$/
const COLLATOR = new Intl.Collator(undefined, { numeric: true, sensitivity: 'variant' })
