// Pairs the columns of two results by their names. Where a name repeats, the first such column is paired with
// the first, the second with the second.

import { CompareError, type CompareOptions, type CompareSource } from './compare-records'
import type { ColumnNature } from './cell-token'

export interface ColumnPair {
  readonly name: string // "price (2)" for the second column of that name
  readonly left: number
  readonly right: number
  readonly nature: ColumnNature
}

export interface PairedColumns {
  readonly pairs: readonly ColumnPair[] // those of the key first
  readonly keyCount: number
  readonly onlyLeft: readonly string[]
  readonly onlyRight: readonly string[]
  readonly ignored: readonly string[]
}

export function pairColumns(
  left: CompareSource,
  right: CompareSource,
  { keys, ignore }: Pick<CompareOptions, 'keys' | 'ignore'>,
): PairedColumns {
  const ignoredNames = new Set(ignore.map(lower))
  const used = new Set<number>()
  const pairs: ColumnPair[] = []
  const onlyLeft: string[] = []
  const ignored: string[] = []
  for (const [index, column] of left.columns.entries()) {
    const place = occurrence(left.columns, index)
    const name = place === 1 ? column : `${column} (${place})`
    const partner = pairRight(left, right, index)
    if (partner >= 0) used.add(partner)
    if (ignoredNames.has(lower(column))) ignored.push(name)
    else if (partner < 0) onlyLeft.push(name)
    else {
      const nature = natureOf(left.types?.[index], right.types?.[partner])
      pairs.push({ name, left: index, right: partner, nature })
    }
  }
  if (pairs.length === 0) {
    throw new CompareError('no-columns', 'The two results have no column in common to compare.')
  }
  const keyPairs = new Set(keys.map((key) => keyPair(pairs, key)))
  return {
    pairs: [...keyPairs, ...pairs.filter((pair) => !keyPairs.has(pair))],
    keyCount: keyPairs.size,
    onlyLeft,
    onlyRight: right.columns.filter(
      (name, index) => !used.has(index) && !ignoredNames.has(lower(name)),
    ),
    ignored,
  }
}

/** Returns the index on side B of the column that is paired with this one of side A, or -1. */
export function pairRight(left: CompareSource, right: CompareSource, index: number): number {
  const name = lower(left.columns[index] ?? '')
  let toSkip = occurrence(left.columns, index)
  return right.columns.findIndex((column) => lower(column) === name && --toSkip === 0)
}

/** The first spelling of every name that occurs more than once. */
export function duplicateNames(columns: readonly string[]): string[] {
  const names = columns.map(lower)
  return columns.filter(
    (_column, index) =>
      names.indexOf(names[index]!) === index && names.lastIndexOf(names[index]!) !== index,
  )
}

export function natureOf(...types: readonly (string | undefined)[]): ColumnNature {
  const names = types.map((type) => (type ?? '').trim())
  if (names.some((name) => INSTANT_TYPE.test(name))) return 'instant'
  if (names.some((name) => NUMERIC_TYPE.test(name))) return 'number'
  if (names.some((name) => /^jsonb?$/i.test(name))) return 'json'
  return names.some((name) => /^(?:timestamp|datetime|time)\b/i.test(name)) ? 'time' : 'text'
}

const NUMERIC_TYPE =
  /^(?:int|smallint|bigint|tinyint|mediumint|serial|bigserial|numeric|dec|number|float|double|real|money|oid|uint)/i
const INSTANT_TYPE = /^(?:timestamptz|timestamp\s+with\s+time\s+zone)/i

function keyPair(pairs: readonly ColumnPair[], key: string): ColumnPair {
  const pair = pairs.find(({ name }) => lower(name) === lower(key))
  if (pair) return pair
  const message = `Key column "${key}" is not in both results (or is ignored).`
  throw new CompareError('missing-key', message)
}

/** Which of the columns with the same name this is: 1 for the first. */
function occurrence(columns: readonly string[], index: number): number {
  const name = lower(columns[index] ?? '')
  return columns.slice(0, index + 1).filter((column) => lower(column) === name).length
}

const lower = (name: string) => name.toLowerCase()
