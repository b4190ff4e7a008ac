// Rows on their way out of Ketrel, to a model or to another program, with their sensitive cells masked.

import type { Row } from '../results/query-result'
import { EMPTY_MASK_RULES, namesColumn } from './mask-rules'
import { maskValue } from './mask-value'
import { maskWithin, type MaskOptions } from './mask-within'
import { nameRowFields } from './name-row-fields'
import { resolveMaskedColumns, sampleColumn, type MaskableColumn } from './masked-columns'

export function maskResultRows(
  columns: readonly MaskableColumn[],
  sentRows: readonly Row[],
  options: MaskOptions = {},
): Row[] {
  const rows = sentRows.map((row) =>
    row.map((cell, index) => nameRowFields(cell, columns[index] ?? {})),
  )
  const { style, rules = EMPTY_MASK_RULES } = options
  const masks = resolveMaskedColumns(
    columns,
    (index) => sampleColumn(rows, index, plainText),
    rules,
  )
  const isPlain = columns.map(({ name }) => namesColumn(rules.plain, name))
  return rows.map((row) =>
    row.map((value, index) => {
      if (value === null || value === undefined || isPlain[index]) return value
      const mask = masks.get(index)
      // A document that holds an e-mail address may pass for one, but has more to hide.
      const isOnlyAlike = mask?.reason === 'values' && DOCUMENT.test(plainText(value) ?? '')
      return mask && !isOnlyAlike
        ? maskValue(plainText(value), mask.kind, style)
        : maskWithin(value, options)
    }),
  )
}

const DOCUMENT = /^\s*[[{]\s*["{[]/

function plainText(value: unknown): string | null {
  return value === null || value === undefined ? null : String(value)
}
