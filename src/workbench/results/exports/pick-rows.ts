import type { QueryResult } from '../../../shared/results/query-result'

/**
 * Returns the result with only these of its rows, in its own order, or else with all. Rows that were deleted since
 * are shown until the table is read anew, but leave the window no more.
 */
export function pickRows(result: QueryResult, indices?: ReadonlySet<number>): QueryResult {
  const { deletedRows } = result
  if (!indices && !deletedRows?.size) return result
  const rows = result.rows.filter(
    (_, index) => !deletedRows?.has(index) && (indices?.has(index) ?? true),
  )
  return { ...result, rows, rowCount: rows.length }
}
