// The rows of a cluster's `_cat` listing. Their fields differ by version, so the columns are made from them.

import { isRecord } from '../../../shared/is-record'
import type { ShownValue } from '../../store/presentation/use-column-masking'
import type { DataTableColumn } from '../../ui/data-table'

export type CatRow = Readonly<Record<string, unknown>>

/**
 * Column names are gathered from this many rows at the start. A field that first occurs in row 51
 * gets no column, though filterRows still searches it.
 */
const ROWS_WITH_NAMES = 50
const DEFAULT_WIDTH = 120

/**
 * Items that are not objects are dropped, while a body that is no list throws, so that it is not
 * taken for an empty listing.
 */
export function catRowsOf(body: unknown): readonly CatRow[] {
  if (Array.isArray(body)) return body.filter(isRecord)
  throw new Error('The answer is no list, so it is not from OpenSearch.')
}

/** The last column takes the room that is left. */
export function columnsFor(
  rows: readonly CatRow[],
  widths: Readonly<Record<string, number>>,
  shown: ShownValue = (_column, text) => text,
): DataTableColumn<CatRow>[] {
  const names = [...new Set(rows.slice(0, ROWS_WITH_NAMES).flatMap(Object.keys))]
  // Object.hasOwn keeps a field named like a built-in member, such as "constructor", from finding
  // an inherited value instead of a width.
  return names.map((name, position) => ({
    key: name,
    label: name,
    ...(position < names.length - 1 && {
      width: Object.hasOwn(widths, name) ? widths[name]! : DEFAULT_WIDTH,
    }),
    render: (row) => shown(name, catText(row[name])),
    titleOf: (row) => shown(name, catText(row[name])) ?? undefined,
  }))
}

/**
 * Searches the values as they were read, before masking, and ignores case and outer blanks: " Red
 * " finds "red". A blank filter returns the same array.
 */
export function filterRows(rows: readonly CatRow[], filter: string): readonly CatRow[] {
  const wanted = filter.trim().toLowerCase()
  if (wanted === '') return rows
  const fits = (value: unknown) => catText(value)?.toLowerCase().includes(wanted)
  return rows.filter((row) => Object.values(row).some(fits))
}

/**
 * Null stays apart from text, so a missing value never matches a search for "null". Nested values
 * are written as JSON.
 */
export function catText(value: unknown): string | null {
  if (value === null || value === undefined) return null
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}
