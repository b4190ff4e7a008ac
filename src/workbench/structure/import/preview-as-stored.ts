// What will the first rows of a file be once they are in the table? Dates change on the way: 04.03.2024 is
// stored as 2024-03-04, and whether 04/03/2024 is too depends on the server.

import { holdsDates, withIsoDates, type DateOrder } from '../../../shared/imports/iso-dates'
import type { ImportPreviewResult } from '../../../shared/imports/import-job'
import type { CatalogColumn } from '../read-structure'
import type { ColumnMapping } from './column-mapping'

export function previewAsStored(
  preview: ImportPreviewResult,
  {
    mapping,
    targets,
    dateOrder,
  }: {
    mapping: ColumnMapping
    targets: readonly CatalogColumn[] // of the existing table
    dateOrder: DateOrder
  },
): ImportPreviewResult {
  const types =
    mapping.into === 'new'
      ? mapping.columns.map(({ type }) => type.trim())
      : mapping.targets.map((target) => targets.find(({ name }) => name === target)?.type ?? '')
  const isDate = types.map(holdsDates)
  if (!isDate.includes(true)) return preview
  const rows = preview.rows.map((row) =>
    row.map((cell, at) => (cell !== null && isDate[at] ? withIsoDates(cell, dateOrder) : cell)),
  )
  return { ...preview, rows }
}
