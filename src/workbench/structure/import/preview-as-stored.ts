// What will the first rows of a file be once they are in the table? Dates change on the way: 04.03.2024 is
// stored as 2024-03-04, and whether 04/03/2024 is too depends on the server. Numbers may mean something else there.

import type { DateOrder } from '../../../shared/imports/iso-dates'
import type { ImportPreviewResult } from '../../../shared/imports/import-job'
import { storedCell } from '../../../shared/imports/stored-cell'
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
  const changes = typesOf(mapping, targets).map((type) => {
    return type === '' ? undefined : storedCell(type, dateOrder)
  })
  const rows = preview.rows.map((row) =>
    row.map((cell, at) => {
      const change = changes[at]
      return cell !== null && change ? change(cell) : cell
    }),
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
    : mapping.targets.map((target) => {
        const column = targets.find(({ name }) => name === target)
        return column?.domainOf ?? column?.type ?? ''
      })
}
