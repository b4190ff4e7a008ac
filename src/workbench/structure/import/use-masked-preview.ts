// The first rows of a file as an audience may see them. They are masked like those of a table.

import { useMemo } from 'react'
import type { ImportPreviewResult } from '../../../shared/imports/import-job'
import { maskValue } from '../../../shared/masking/mask-value'
import { resolveMaskedColumns, sampleColumn } from '../../../shared/masking/masked-columns'
import { usePresentation } from '../../store/presentation/presentation-config'

export function useMaskedPreview(
  preview: ImportPreviewResult | undefined,
): ImportPreviewResult | undefined {
  const { active, style, rules } = usePresentation()
  return useMemo(() => {
    if (!active || !preview) return preview
    const masks = resolveMaskedColumns(
      preview.columns.map((name) => ({ name })),
      (index) => sampleColumn(preview.rows, index, String),
      rules,
    )
    const rows = preview.rows.map((row) =>
      row.map((text, index) => {
        const mask = masks.get(index)
        return mask ? maskValue(text, mask.kind, style) : text
      }),
    )
    return { ...preview, rows }
  }, [active, preview, style, rules])
}
