import type { QueryResult } from '../../../shared/results/query-result'

/** Returns the result with only these of its rows, in its own order. */
export function pickRows(result: QueryResult, indices: ReadonlySet<number>): QueryResult {
  const rows = result.rows.filter((_, index) => indices.has(index))
  return { ...result, rows, rowCount: rows.length }
}
