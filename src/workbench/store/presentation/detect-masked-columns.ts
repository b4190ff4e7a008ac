import {
  resolveMaskedColumns,
  sampleColumn,
  type MaskedColumns,
} from '../../../shared/masking/masked-columns'
import type { ColumnMeta } from '../../../shared/results/query-result'
import type { MaskRule } from '../../../shared/settings/settings-shape'
import { cellToText } from '../tables/cell-to-text'

export const NO_MASKS: MaskedColumns = new Map()

/**
 * Finds the columns to mask. Looks only at the first cells that hold something, so that a long result costs
 * little more than a short one.
 */
export function detectMaskedColumns(
  columns: readonly ColumnMeta[],
  rows: readonly (readonly unknown[])[],
  rules: MaskRule,
): MaskedColumns {
  if (columns.length === 0) return NO_MASKS
  return resolveMaskedColumns(columns, (index) => sampleColumn(rows, index, textOf), rules)
}

/**
 * Returns null for a number: it may have the digits of a card or a telephone number, and
 * still is an amount or a time.
 */
function textOf(value: unknown): string | null {
  return typeof value === 'number' ? null : cellToText(value)
}
