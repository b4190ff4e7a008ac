// The staged edits of a table as changes, in an order in which they run: what is dropped makes room first,
// and whatever is built on the columns comes after their new names.

import type { StructureEdits } from '../../store/structure/structure-edits'
import { catalogDefault } from '../ddl/default-value'
import type { StructureChange } from '../ddl/structure-change'
import { typeCategory } from '../ddl/type-category'
import type { CatalogColumn } from '../read-structure'

export function changesOfEdits(
  schema: string,
  columns: readonly CatalogColumn[],
  edits: StructureEdits,
): StructureChange[] {
  const kept = columns.filter(({ name }) => !edits.droppedColumns.includes(name))
  return [
    ...edits.droppedConstraints.map((name) => ({ kind: 'dropConstraint', name }) as const),
    ...edits.droppedIndexes.map((name) => ({ kind: 'dropIndex', schema, name }) as const),
    ...edits.droppedColumns.map((name) => ({ kind: 'dropColumn', name }) as const),
    ...edits.addedColumns.map((column) => ({ kind: 'addColumn', column }) as const),
    ...kept.flatMap((column) => columnChanges(column, edits)),
    ...kept.flatMap(({ name: from }): StructureChange[] => {
      const to = edits.columnEdits.get(from)?.name
      return to === undefined ? [] : [{ kind: 'renameColumn', from, to }]
    }),
    ...edits.addedConstraints.map((constraint) => ({ kind: 'addConstraint', constraint }) as const),
    ...edits.addedIndexes.map((index) => ({ kind: 'addIndex', index }) as const),
  ]
}

function columnChanges(column: CatalogColumn, { columnEdits }: StructureEdits): StructureChange[] {
  const { name } = column
  const { type = column.type, ...edit } = columnEdits.get(name) ?? {}
  const changes: StructureChange[] = []
  if (type !== column.type) {
    // The server may not know how to turn the old default into the new type.
    const hadDefault = column.default !== ''
    const kept = edit.default === undefined && hadDefault
    const setDefault = { kind: 'setDefault', name } as const
    if (hadDefault) changes.push({ ...setDefault, type: column.type, default: null })
    changes.push({ kind: 'alterType', name, type, using: edit.using?.trim() || null })
    if (kept) changes.push({ ...setDefault, type, default: defaultAfter(column.default, type) })
  }
  if (edit.nullable !== undefined) {
    changes.push({ kind: 'setNullable', name, nullable: edit.nullable })
  }
  if (edit.default !== undefined && (type === column.type || edit.default.trim() !== '')) {
    changes.push({ kind: 'setDefault', name, type, default: edit.default.trim() || null })
  }
  if (edit.comment !== undefined) {
    changes.push({ kind: 'setComment', name, comment: edit.comment.trim() || null })
  }
  return changes
}

/** 'new'::text is a default for texts alone; 'new' is one for an enum as well. */
function defaultAfter(expression: string, type: string): string {
  const [, literal] = /^('(?:[^']|'')*')::(?:text|character varying|bpchar)$/.exec(expression) ?? []
  return literal && typeCategory(type) !== 'text' ? literal : catalogDefault(expression)
}
