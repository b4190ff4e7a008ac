// The worker cuts a page whose rows are too large for one answer. Which smaller pages show all of its rows?

import type { QueryResult } from '../../../shared/results/query-result'

interface Page {
  readonly page: number // from 0
  readonly pageSize: number
}

/**
 * Picks the largest page size that fits and divides the requested one. So the page begins at the same
 * row, and no row is skipped.
 */
export function fittingPage(
  { page, pageSize }: Page,
  result: QueryResult,
): Page & { readonly result: QueryResult } {
  const { rows, truncated } = result
  if (!truncated || rows.length === 0 || rows.length >= pageSize) return { page, pageSize, result }
  let size = rows.length
  while (pageSize % size !== 0) size--
  const shown = { ...result, rows: rows.slice(0, size), rowCount: size }
  return { page: (page * pageSize) / size, pageSize: size, result: shown }
}
