// The staged edits of a table as changes, in an order in which they run: what is dropped makes room first,
// and whatever is built on the columns comes after their new names.

import type { StructureEdits } from '../../store/structure/structure-edits'
import type { ColumnSpec } from '../../store/structure/structure-parts'
import { catalogDefault } from '../ddl/default-value'
import type { StructureChange } from '../ddl/structure-change'
import { typeCategory } from '../ddl/type-category'
import type { CatalogColumn } from '../read-structure'
import { columnNamesAfter } from './edit-column'

export function changesOfEdits(
  schema: string,
  columns: readonly CatalogColumn[],
  edits: StructureEdits,
): StructureChange[] {
  const kept = columns.filter(({ name }) => !edits.droppedColumns.includes(name))
  const isNew = ({ name }: ColumnSpec) => !kept.some((column) => column.name === name)
  const add = (column: ColumnSpec) => ({ kind: 'addColumn', column }) as const
  return [
    ...edits.droppedConstraints.map((name) => ({ kind: 'dropConstraint', name }) as const),
    ...edits.droppedIndexes.map((name) => ({ kind: 'dropIndex', schema, name }) as const),
    ...edits.droppedColumns.map((name) => ({ kind: 'dropColumn', name }) as const),
    ...edits.addedColumns.filter(isNew).map(add),
    ...kept.flatMap((column) => columnChanges(column, edits)),
    ...renames(kept, edits),
    ...edits.addedColumns.filter((column) => !isNew(column)).map(add), // a renamed column made room
    ...edits.addedConstraints.map((constraint) => ({ kind: 'addConstraint', constraint }) as const),
    ...edits.addedIndexes.map((index) => ({ kind: 'addIndex', index }) as const),
  ]
}

interface Rename {
  readonly from: string
  readonly to: string
}

/** Each name is given up before another column takes it. Columns that swap names do so by way of a third. */
function renames(kept: readonly CatalogColumn[], edits: StructureEdits): StructureChange[] {
  let waiting = kept.flatMap(({ name: from }): Rename[] => {
    const to = edits.columnEdits.get(from)?.name
    return to === undefined ? [] : [{ from, to }]
  })
  const taken = new Set([...kept.map(({ name }) => name), ...columnNamesAfter(kept, edits)])
  const ordered: Rename[] = []
  while (waiting.length > 0) {
    const isFree = ({ to }: Rename) => !waiting.some(({ from }) => from === to)
    const next = waiting.find(isFree)
    if (next) {
      ordered.push(next)
      waiting = waiting.filter((rename) => rename !== next)
      continue
    }
    const [first, ...others] = waiting
    const between = freeName(taken)
    taken.add(between)
    ordered.push({ from: first!.from, to: between })
    waiting = [...others, { from: between, to: first!.to }]
  }
  return ordered.map((rename) => ({ kind: 'renameColumn', ...rename }))
}

function freeName(taken: ReadonlySet<string>): string {
  let number = 1
  while (taken.has(`renamed_${number}`)) number++
  return `renamed_${number}`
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

/**
 * Returns the old default for the new type. 'new'::text only fits a text column, while 'new' also fits an
 * enum.
 */
function defaultAfter(expression: string, type: string): string {
  const [, literal] = /^('(?:[^']|'')*')::(?:text|character varying|bpchar)$/.exec(expression) ?? []
  return literal && typeCategory(type) !== 'text' ? literal : catalogDefault(expression)
}
