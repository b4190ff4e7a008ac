import {
  resolveMaskedColumns,
  SAMPLE_ROWS,
  type MaskedColumns,
} from '../../../shared/masking/masked-columns'
import type { ColumnMeta } from '../../../shared/results/query-result'
import type { MaskRule } from '../../../shared/settings/settings-shape'
import { cellToText } from '../tables/cell-to-text'

export const NO_MASKS: MaskedColumns = new Map()

/** By the first rows, so that it costs the same for a result of any length. */
export function detectMaskedColumns(
  columns: readonly ColumnMeta[],
  rows: readonly (readonly unknown[])[],
  rules: MaskRule,
): MaskedColumns {
  if (columns.length === 0) return NO_MASKS
  const sample = rows.slice(0, SAMPLE_ROWS)
  return resolveMaskedColumns(
    columns,
    (index) => sample.map((row) => cellToText(row[index])),
    rules,
  )
}
