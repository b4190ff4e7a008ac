// How much of a result is kept, and in which form it is handed on: the same on every engine.

import type { ColumnMeta, Row } from '../shared/results/query-result'
import {
  appendBoundedRows,
  emptyBoundState,
  MAX_RESULT_BYTES,
  MAX_RESULT_BYTES_CEILING,
  MAX_RESULT_ROWS,
} from '../shared/results/result-bounds'

export interface ReadOptions {
  readonly maxRows?: number | undefined
  readonly maxBytes?: number | undefined
  readonly rowCeiling?: number | undefined // replaces the usual upper limit of `maxRows`
  readonly onRows?: ((rows: readonly Row[]) => void) | undefined // called with all rows so far while more are coming
}

export interface BoundedResult {
  readonly columns: ColumnMeta[]
  readonly rows: Row[]
  readonly rowCount: number
  readonly command: string | undefined // some engines tell it only of a statement that was read to its end
  readonly truncated: boolean
}

export function keepRows({
  maxRows = MAX_RESULT_ROWS,
  maxBytes = MAX_RESULT_BYTES,
  rowCeiling = MAX_RESULT_ROWS,
}: ReadOptions) {
  const rowCap = Math.min(maxRows, rowCeiling)
  const byteCap = Math.min(maxBytes, MAX_RESULT_BYTES_CEILING)
  const kept = emptyBoundState()
  return {
    kept,
    rowCap,
    /** True means stop reading: a row was refused, or there were none. */
    keep: (rows: readonly Row[]) => appendBoundedRows(kept, rows, rowCap, byteCap),
  }
}
