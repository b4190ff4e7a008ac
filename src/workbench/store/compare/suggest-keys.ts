// Which columns tell the rows of two results apart? The primary key when there is one, else what never repeats.

import { DEFAULT_COMPARE_OPTIONS, type CompareSource } from './compare-records'
import { duplicateNames, natureOf, type ColumnPair } from './column-pairs'
import { rowKey } from './compare-results'

export interface KeySuggestion {
  readonly keys: readonly string[]
  readonly reason: 'primary key' | 'unique column' | 'unique columns'
}

const SAMPLED_ROWS = 20_000
const MOST_SUGGESTIONS = 4
const POOL = 8 // of which pairs are tried
const ID_LIKE = /^(?:id|uuid|guid|pk|key|code|number|no)$|(?:_uuid|_key|_code|id)$/i

export function suggestKeys(
  left: CompareSource,
  right?: CompareSource,
  primaryKeys: readonly (readonly string[])[] = [],
  ignore: readonly string[] = [],
): KeySuggestion[] {
  const sides = right ? [left, right] : [left]
  const unfit = new Set(
    [...ignore, ...sides.flatMap(({ columns }) => duplicateNames(columns))].map(lower),
  )
  const isShared = (name: string) => sides.every((side) => resolveColumns(side, name) >= 0)
  const candidates = left.columns.filter((name) => !unfit.has(lower(name)) && isShared(name))
  const isUnique = (names: readonly string[]) => sides.every((side) => isUniqueOn(side, names))

  const found: KeySuggestion[] = []
  function suggest(keys: readonly string[], reason: KeySuggestion['reason']): void {
    const isKnown = found.some((known) => String(known.keys.map(lower)) === String(keys.map(lower)))
    if (!isKnown) found.push({ keys, reason })
  }
  for (const primaryKey of primaryKeys) {
    const keys = primaryKey.flatMap(
      (key) => candidates.find((name) => lower(name) === lower(key)) ?? [],
    )
    const isWhole = keys.length > 0 && keys.length === primaryKey.length
    if (isWhole && isUnique(keys)) suggest(keys, 'primary key')
  }
  const byLikeliness = [
    ...candidates.filter((name) => ID_LIKE.test(name)),
    ...candidates.filter((name) => !ID_LIKE.test(name)),
  ]
  let hasSingle = false
  for (const name of byLikeliness) {
    if (found.length >= MOST_SUGGESTIONS) break // a wide table would hold up the page for nothing
    if (!isUnique([name])) continue
    hasSingle = true
    suggest([name], 'unique column')
  }
  if (!hasSingle) {
    const pool = byLikeliness.slice(0, POOL)
    const tried = pool.flatMap((one, place) => pool.slice(place + 1).map((other) => [one, other]))
    const pair = tried.find(isUnique)
    if (pair) suggest(pair, 'unique columns')
  }
  return found.slice(0, MOST_SUGGESTIONS)
}

/** The place of the only column with the name, or -1. */
export function resolveColumns({ columns }: CompareSource, name: string): number {
  const names = columns.map(lower)
  const place = names.indexOf(lower(name))
  return names.lastIndexOf(lower(name)) === place ? place : -1
}

function isUniqueOn(source: CompareSource, names: readonly string[]): boolean {
  if (source.rows.length === 0) return false
  const columns: ColumnPair[] = names.map((name) => {
    const place = resolveColumns(source, name)
    return { name, left: place, right: place, nature: natureOf(source.types?.[place]) }
  })
  if (columns.some(({ left }) => left < 0)) return false
  const seen = new Set<string>()
  for (const row of source.rows.slice(0, SAMPLED_ROWS)) {
    for (const { left } of columns) {
      if (row[left] === null || row[left] === undefined) return false
    }
    const key = rowKey(row, columns, 'left', DEFAULT_COMPARE_OPTIONS)
    if (seen.has(key)) return false
    seen.add(key)
  }
  return true
}

const lower = (name: string) => name.toLowerCase()
