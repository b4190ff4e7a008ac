// Which columns tell the rows of two results apart? The primary key when there is one, else what never repeats.

import { DEFAULT_COMPARE_OPTIONS, type CompareSource, type SourceRow } from './compare-records'
import { duplicateNames, natureOf, type ColumnPair } from './column-pairs'
import { rowKey } from './compare-results'

export interface KeySuggestion {
  readonly keys: readonly string[]
  readonly reason: 'primary key' | 'unique column' | 'unique columns'
}

const SAMPLED_ROWS = 20_000
const MOST_SUGGESTIONS = 4
const POOL = 8 // the likeliest columns, which are also tried in pairs
const MOST_CELLS = 200_000 // read while the page waits, to find keys that no table declares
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
  const uniqueOn = sides.map(uniquenessOf)
  const budget = { cells: Infinity }
  const isUnique = (names: readonly string[]) => uniqueOn.every((isOn) => isOn(names, budget))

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
  budget.cells = MOST_CELLS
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

/**
 * Returns a check whether columns tell the rows of one side apart. It also says no when the budget of cells runs out.
 */
function uniquenessOf(source: CompareSource) {
  const rows = source.rows.slice(0, SAMPLED_ROWS)
  // Two rows that are alike in one column often are in others. Remembering them saves reading all rows again.
  const alike: (readonly [SourceRow, SourceRow])[] = []

  return (names: readonly string[], budget: { cells: number }): boolean => {
    if (rows.length === 0) return false
    const columns: ColumnPair[] = names.map((name) => {
      const place = resolveColumns(source, name)
      return { name, left: place, right: place, nature: natureOf(source.types?.[place]) }
    })
    if (columns.some(({ left }) => left < 0)) return false
    if (alike.some(([one, other]) => columns.every(({ left }) => one[left] === other[left]))) {
      return false
    }
    // A document costs more, since it is parsed before it is compared.
    const cost = columns.reduce((sum, { nature }) => sum + (nature === 'json' ? 8 : 1), 0)
    const seen = new Map<string, SourceRow>()
    for (const row of rows) {
      budget.cells -= cost
      if (budget.cells < 0) return false
      if (columns.some(({ left }) => (row[left] ?? null) === null)) return false
      const key = rowKey(row, columns, 'left', DEFAULT_COMPARE_OPTIONS)
      const before = seen.get(key)
      if (before) {
        alike.push([before, row])
        return false
      }
      seen.set(key, row)
    }
    return true
  }
}

const lower = (name: string) => name.toLowerCase()
