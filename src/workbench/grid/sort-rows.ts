// The order of a SQL result that the user sorts in the grid. Most drivers deliver the server's own text, so
// numbers and times are compared by what their texts mean, long decimals digit by digit.

import { jsonText } from '../../shared/engines/cell-text'
import type { Row } from '../../shared/results/query-result'
import { isNumericTypeName, isTemporalTypeName } from '../base/column-type-class'
import { intervalLength } from './interval-length'
import { temporalValue } from './temporal-value'

export interface IndexedRow {
  readonly row: Row
  readonly originalIndex: number
}

export type SortDirection = 'asc' | 'desc'
export type SortKind = 'numeric' | 'temporal' | 'interval' | 'bool' | 'text'

export function sortRowsWithIndex(
  rows: readonly Row[],
  { index, direction }: { readonly index: number; readonly direction: SortDirection },
  typeName: string | undefined,
): IndexedRow[] {
  const kind = sortKindFor(typeName)
  const read = typeName === 'money' ? smallestUnits : (value: unknown) => value
  return rows
    .map((row, originalIndex) => ({ row, originalIndex, key: sortKey(read(row[index]), kind) }))
    .sort((a, b) => compareKeys(a.key, b.key, direction, kind))
}

export function sortKindFor(typeName = ''): SortKind {
  const base = typeName.trim().toLowerCase()
  if (isNumericTypeName(typeName) || base === 'money') return 'numeric'
  if (isTemporalTypeName(typeName) || /^timestamp\b/.test(base)) return 'temporal'
  if (/^interval\b/.test(base)) return 'interval'
  return base === 'bool' || base === 'boolean' ? 'bool' : 'text'
}

/** Compares two decimal texts of any length exactly. */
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

/** A value that is prepared for sorting, since it takes part in a dozen comparisons. Null for NULL. */
type SortKey = { readonly text: string; readonly rank: number | null } | null

function sortKey(value: unknown, kind: SortKind): SortKey {
  if (value === null || value === undefined) return null
  const text = typeof value === 'object' ? jsonText(value) : String(value)
  const isNumber = kind === 'numeric' || typeof value === 'number' || typeof value === 'bigint'
  if (isNumber) return { text, rank: floatOf(text) }
  if (kind === 'interval') return { text, rank: intervalLength(text) }
  return { text, rank: kind === 'temporal' || value instanceof Date ? temporalValue(value) : null }
}

/** NULL comes last in both directions. */
function compareKeys(a: SortKey, b: SortKey, direction: SortDirection, kind: SortKind): number {
  if (!a || !b) return Number(!a) - Number(!b)
  if (a.text === b.text) return 0
  const sign = direction === 'asc' ? 1 : -1
  if (a.rank !== null && b.rank !== null) {
    return sign * (order(a.rank, b.rank) || compareFinely(a.text, b.text, kind))
  }
  if (a.rank === null && b.rank === null) return sign * COLLATOR.compare(a.text, b.text)
  if (areDecimals(a.text, b.text)) return sign * compareNumericText(a.text, b.text)
  return a.rank === null ? sign : -sign // numbers and moments before NaN and before other words
}

/** Compares two values by the digits that a floating-point number has no room for. */
function compareFinely(a: string, b: string, kind: SortKind): number {
  if (areDecimals(a, b)) return compareNumericText(a, b)
  const fractionOf = (text: string) => Number(/\.\d+/.exec(text)?.[0] ?? 0)
  return kind === 'temporal' ? order(fractionOf(a), fractionOf(b)) : 0
}

/**
 * Returns money in its smallest unit, such as -120050 for "-$1,200.50". How it is written differs by the
 * server's locale, but all values have the same number of decimals.
 */
function smallestUnits(money: unknown): unknown {
  if (typeof money !== 'string') return money
  return (/[-(]/.test(money) ? '-' : '') + money.replace(/\D/g, '')
}

function areDecimals(a: string, b: string): boolean {
  return NUMERIC_TEXT.test(a) && NUMERIC_TEXT.test(b)
}

function digitsOf(text: string) {
  const trimmed = text.trim()
  const [whole = '', fraction = ''] = trimmed.replace(/^[+-]/, '').split('.')
  const digits = {
    whole: whole.replace(/^0+(?=\d)/, ''),
    fraction: fraction.replace(/(?<!0)0+$/, ''),
  }
  const isZero = /^0*$/.test(digits.whole) && digits.fraction === ''
  return { ...digits, sign: isZero ? 0 : trimmed.startsWith('-') ? -1 : 1 }
}

function order<Value extends string | number>(a: Value, b: Value): -1 | 0 | 1 {
  return a < b ? -1 : a > b ? 1 : 0
}

/** Reads a number; null for NaN and for a text that is no number. */
function floatOf(text: string): number | null {
  const number = text.trim() === '' ? NaN : Number(text)
  return Number.isNaN(number) ? null : number
}

const NUMERIC_TEXT = /^\s*[+-]?\d+(?:\.\d+)?\s*$/
const COLLATOR = new Intl.Collator(undefined, { numeric: true, sensitivity: 'variant' })
