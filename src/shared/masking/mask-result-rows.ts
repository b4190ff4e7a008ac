// Rows on their way out of Ketrel, to a model or to another program, with their sensitive cells masked.

import type { ColumnMeta, Row } from '../results/query-result'
import type { MaskRule, MaskStyle } from '../settings/settings-shape'
import { maskValue } from './mask-value'
import { resolveMaskedColumns, SAMPLE_ROWS } from './masked-columns'

export interface MaskOptions {
  readonly style?: MaskStyle | undefined
  readonly rules?: MaskRule | undefined
}

export function maskResultRows(
  columns: readonly ColumnMeta[],
  rows: readonly Row[],
  { style, rules }: MaskOptions = {},
): Row[] {
  const sample = rows.slice(0, SAMPLE_ROWS)
  const masks = resolveMaskedColumns(
    columns,
    (index) => sample.map((row) => plainText(row[index])),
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
