// Staging a change of an existing column. Typing the old value back takes the change back.

import type { ColumnEdit, StructureEdits } from '../../store/structure/structure-edits'
import { suggestUsing } from '../ddl/type-category'
import type { CatalogColumn } from '../read-structure'

export function editColumn(
  edits: StructureEdits,
  column: CatalogColumn,
  change: ColumnEdit,
): StructureEdits {
  const wanted = { ...edits.columnEdits.get(column.name), ...change }
  const using = change.type === undefined ? wanted.using : usingHint(column, change.type)
  const fields = (['name', 'type', 'nullable', 'default', 'comment'] as const).filter(
    (field) => wanted[field] !== undefined && wanted[field] !== column[field],
  )
  const edit: ColumnEdit = {
    ...Object.fromEntries(fields.map((field) => [field, wanted[field]])),
    ...(using && fields.includes('type') && { using }),
  }
  const columnEdits = new Map(edits.columnEdits).set(column.name, edit)
  if (fields.length === 0) columnEdits.delete(column.name)
  return { ...edits, columnEdits }
}

/** The names that the columns will have, in order. Only these can be put into new indexes and constraints. */
export function columnNamesAfter(
  columns: readonly CatalogColumn[],
  { columnEdits, droppedColumns, addedColumns }: StructureEdits,
): string[] {
  const kept = columns.filter(({ name }) => !droppedColumns.includes(name))
  return [
    ...kept.map(({ name }) => columnEdits.get(name)?.name ?? name),
    ...addedColumns.map(({ name }) => name),
  ].filter((name) => name !== '')
}

function usingHint({ name, type, generated }: CatalogColumn, to: string): string | undefined {
  if (generated) return undefined // computed anew, so the server refuses a conversion
  try {
    return suggestUsing(name, type, to) ?? undefined
  } catch {
    return undefined // the type is still being typed
  }
}
