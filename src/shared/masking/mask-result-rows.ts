// Rows on their way out of Ketrel, to a model or to another program, with their sensitive cells masked.

import type { Row } from '../results/query-result'
import type { MaskRule, MaskStyle } from '../settings/settings-shape'
import { maskValue } from './mask-value'
import { resolveMaskedColumns, sampleColumn, type MaskableColumn } from './masked-columns'

export interface MaskOptions {
  readonly style?: MaskStyle | undefined
  readonly rules?: MaskRule | undefined
}

export function maskResultRows(
  columns: readonly MaskableColumn[],
  rows: readonly Row[],
  { style, rules }: MaskOptions = {},
): Row[] {
  const masks = resolveMaskedColumns(
    columns,
    (index) => sampleColumn(rows, index, plainText),
    rules,
  )
  return rows.map((row) =>
    row.map((value, index) => {
      const mask = masks.get(index)
      return mask && value !== null && value !== undefined
        ? maskValue(plainText(value), mask.kind, style)
        : value
    }),
  )
}

function plainText(value: unknown): string | null {
  return value === null || value === undefined ? null : String(value)
}
