// Which cells of a found row hold what was searched, and how to find that row again in its table.

import { jsonText } from '../../../shared/engines/cell-text'
import { isNumericTerm, type SearchTerm } from './search-sql'

/** Null for NULL. */
export function foundCellText(value: unknown): string | null {
  if (value === null || value === undefined) return null
  if (value instanceof Date) return value.toISOString()
  return typeof value === 'object' ? jsonText(value) : String(value)
}

/** Whether the page marks this cell as found. Which rows match was decided by the server. */
export function cellMatches(value: unknown, { term, op, caseSensitive }: SearchTerm): boolean {
  const text = foundCellText(value)
  if (text === null) return false
  const folded = (words: string) => (caseSensitive ? words : words.toLowerCase())
  switch (op) {
    case 'contains':
      return folded(text).includes(folded(term))
    case 'startsWith':
      return folded(text).startsWith(folded(term))
    case 'equals':
      if (folded(text) === folded(term)) return true
      return isNumericTerm(term) && isNumericTerm(text) && Number(term) === Number(text)
    case 'regex':
      try {
        return new RegExp(term, caseSensitive ? '' : 'i').test(text)
      } catch {
        return false
      }
  }
}

export interface RowFilter {
  readonly column: string
  readonly value: string
}

/**
 * Returns filters that find the row again: by its whole key, or else by the first cell that was found. Empty
 * when neither is possible.
 */
export function rowFilters(
  columns: readonly string[],
  row: readonly unknown[],
  keyColumns: readonly string[],
  matchedColumns: readonly string[],
): RowFilter[] {
  const filterFor = (column: string): RowFilter[] => {
    const value = foundCellText(row[columns.indexOf(column)])
    return value === null ? [] : [{ column, value }]
  }
  const key = keyColumns.flatMap(filterFor)
  if (keyColumns.length > 0 && key.length === keyColumns.length) return key
  return matchedColumns.flatMap(filterFor).slice(0, 1)
}
