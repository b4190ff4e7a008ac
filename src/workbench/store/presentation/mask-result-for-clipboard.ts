import { maskValue } from '../../../shared/masking/mask-value'
import type { QueryResult } from '../../../shared/results/query-result'
import { cellToText } from '../tables/cell-to-text'
import { detectMaskedColumns } from './detect-masked-columns'
import { presentationConfig } from './presentation-config'

/**
 * Masks a result that is copied while others may be looking. A copy outlives the moment for which a cell was
 * revealed, so that cell is masked too.
 */
export function maskResultForClipboard(result: QueryResult): QueryResult {
  const { active, style, rules } = presentationConfig()
  if (!active) return result
  const { columns, rows } = result
  const masks = detectMaskedColumns(columns, rows, rules)
  if (masks.size === 0) return result
  const masked = rows.map((row) =>
    row.map((value, index) => {
      const mask = masks.get(index)
      if (!mask || value === null || value === undefined) return value
      return maskValue(cellToText(value), mask.kind, style)
    }),
  )
  return { ...result, rows: masked }
}
