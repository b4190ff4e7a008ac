// Rows on their way out of Ketrel, to a model or to another program, with their sensitive cells masked.

import type { Row } from '../results/query-result'
import { EMPTY_MASK_RULES, namesColumn } from './mask-rules'
import { maskValue } from './mask-value'
import { maskField, maskWithin, type MaskOptions } from './mask-within'
import { nameRowFields } from './name-row-fields'
import { COUNTED, resolveMaskedColumns, sampleColumn, type MaskableColumn } from './masked-columns'
import { holdsName, holdsValue, namesSecret } from './sensitive-name'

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
  const hasNames = columns.map((column) => isCalled(column, holdsName))
  const isOfName = columns.map(
    (column) => isCalled(column, holdsValue) && !COUNTED.test(column.dataTypeName ?? ''),
  )
  return rows.map((row) => {
    const secret = row.find((cell, index) => hasNames[index] && namesSecret(String(cell)))
    return row.map((value, index) => {
      if (value === null || value === undefined || isPlain[index]) return value
      const mask = masks.get(index)
      if (!mask && secret !== undefined && isOfName[index])
        return maskField(String(secret), value, options)
      // A document that holds an e-mail address may pass for one, but has more to hide.
      const isOnlyAlike = mask?.reason === 'values' && DOCUMENT.test(plainText(value) ?? '')
      return mask && !isOnlyAlike
        ? maskValue(plainText(value), mask.kind, style)
        : maskWithin(value, options)
    })
  })
}

function isCalled(
  { name, sources = [] }: MaskableColumn,
  holds: (column: string) => boolean,
): boolean {
  return [name, ...sources.map((source) => source.name)].some(holds)
}

const DOCUMENT = /^\s*[[{]\s*["{[]/

function plainText(value: unknown): string | null {
  return value === null || value === undefined ? null : String(value)
}
