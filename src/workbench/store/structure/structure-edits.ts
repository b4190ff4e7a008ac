// What the user has changed of a table's structure and not yet applied. It is kept in the table's tab, so
// that a look at the rows loses none of it.

import type { ColumnSpec, ConstraintSpec, IndexSpec } from './structure-parts'

export interface StructureEdits {
  readonly columnEdits: ReadonlyMap<string, ColumnEdit> // by the name that the column still has
  readonly droppedColumns: readonly string[]
  readonly addedColumns: readonly ColumnSpec[]
  readonly droppedIndexes: readonly string[]
  readonly addedIndexes: readonly IndexSpec[]
  readonly droppedConstraints: readonly string[]
  readonly addedConstraints: readonly ConstraintSpec[]
}

/** The changes to one column. Fields that stay as they are in the table are absent. */
export interface ColumnEdit {
  readonly name?: string
  readonly type?: string
  readonly using?: string // turns the old values into the new type
  readonly nullable?: boolean
  readonly default?: string
  readonly comment?: string
}

export const NO_EDITS: StructureEdits = {
  columnEdits: new Map(),
  droppedColumns: [],
  addedColumns: [],
  droppedIndexes: [],
  addedIndexes: [],
  droppedConstraints: [],
  addedConstraints: [],
}

export function structureEditCount(edits: StructureEdits | undefined): number {
  if (!edits) return 0
  const { columnEdits, ...lists } = edits
  const fields = [...columnEdits.values()].map((edit) => Object.keys(edit).length)
  const listed = Object.values(lists).map((list: readonly unknown[]) => list.length)
  return [...fields, ...listed].reduce((sum, count) => sum + count, 0)
}
