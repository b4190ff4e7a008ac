// The keys by which the rows of a page are found again on another one.

import type { QueryResult } from '../../../shared/results/query-result'
import { pkValuesFromRow, rowKeyOf } from './row-key-of'

/**
 * Returns the key of each row, by its place. It is undefined for a row that nothing tells apart: one that is deleted,
 * has no complete key, or shares it with another, which SQLite allows.
 */
export function rowKeys(
  { columns, rows, deletedRows }: QueryResult,
  pkNames: readonly string[],
): (string | undefined)[] {
  const places = new Map<string, number>()
  const keys = rows.map((row, index) => {
    const values = deletedRows?.has(index) ? undefined : pkValuesFromRow(columns, row, pkNames)
    if (!values || Object.values(values).includes(null)) return undefined
    return rowKeyOf(values)
  })
  for (const [index, key] of keys.entries()) {
    if (key === undefined) continue
    const former = places.get(key)
    places.set(key, index)
    if (former === undefined) continue
    keys[former] = undefined
    keys[index] = undefined
  }
  return keys
}
