// The worker cuts a page whose rows are too large for one answer. Which pages show them all the same?

import type { QueryResult } from '../../../shared/results/query-result'

interface Page {
  readonly page: number // from 0
  readonly pageSize: number
}

/** The largest size into which the asked one divides: so the page begins where it did, and no row is skipped. */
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
