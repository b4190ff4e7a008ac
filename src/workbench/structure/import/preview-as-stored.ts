// What will the first rows of a file be once they are in the table? Dates change on the way: 04.03.2024 is
// stored as 2024-03-04, and whether 04/03/2024 is too depends on the server. Numbers may mean something else there.

import { holdsDates, withIsoDates, type DateOrder } from '../../../shared/imports/iso-dates'
import type { ImportPreviewResult } from '../../../shared/imports/import-job'
import { typeCategory } from '../ddl/type-category'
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
  const types = typesOf(mapping, targets)
  const isDate = types.map(holdsDates)
  if (!isDate.includes(true)) return preview
  const rows = preview.rows.map((row) =>
    row.map((cell, at) => (cell !== null && isDate[at] ? withIsoDates(cell, dateOrder) : cell)),
  )
  return { ...preview, rows }
}

/** The columns of the file whose 1.234 becomes a little more than one, though it may mean a thousand. */
export function misreadNumbers(
  { columns, grouped = [] }: ImportPreviewResult,
  mapping: ColumnMapping,
  targets: readonly CatalogColumn[],
): string[] {
  const types = typesOf(mapping, targets)
  return grouped
    .filter((at) => typeCategory(types[at] ?? '') === 'number')
    .map((at) => columns[at]!)
}

/** For each column of the file the type that it is stored as; empty when it is left out. */
function typesOf(mapping: ColumnMapping, targets: readonly CatalogColumn[]): string[] {
  return mapping.into === 'new'
    ? mapping.columns.map(({ type, isImported }) => (isImported ? type.trim() : ''))
    : mapping.targets.map((target) => targets.find(({ name }) => name === target)?.type ?? '')
}
