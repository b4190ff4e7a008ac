// How do two schemas differ? Relations are told apart by name, and columns by name, type and whether they
// take NULL. What was renamed is thus one that went and one that came.

import type { SchemaColumn, SchemaInfo, SchemaTable } from '../../../shared/schema/schema-info'
import { relationKey, type RelationName } from '../../../shared/schema/relation-key'
import { columnsByRelation } from '../columns-by-relation'
import { schemasWithoutColumns } from './schemas-without-columns'

type RelationKind = SchemaTable['kind']

export interface SchemaDiff {
  readonly addedTables: readonly DiffRelation[]
  readonly droppedTables: readonly DiffRelation[]
  readonly kindChanges: readonly KindChange[]
  readonly changes: readonly TableChange[]
  readonly notCompared: readonly string[] // schemas of which one side was never read
  readonly detached: readonly DetachedPartition[] // partitions that remain as tables of their own
}

export interface DiffRelation extends RelationName {
  readonly kind: RelationKind
}

export interface KindChange extends RelationName {
  readonly from: RelationKind
  readonly to: RelationKind
}

export interface TableChange {
  readonly schema: string
  readonly table: string
  readonly kind: RelationKind
  readonly addedCols: readonly SchemaColumn[]
  readonly droppedCols: readonly SchemaColumn[]
  readonly typeChanges: readonly Change<string>[]
  readonly nullabilityChanges: readonly Change<boolean>[]
}

export interface Change<Value> {
  readonly name: string
  readonly from: Value
  readonly to: Value
}

export interface DetachedPartition extends RelationName {
  readonly parent: RelationName
}

export function computeDiff(from: SchemaInfo, to: SchemaInfo): SchemaDiff {
  const before = new Map(from.tables.map((table) => [relationKey(table), table]))
  const after = new Map(to.tables.map((table) => [relationKey(table), table]))
  const columnsBefore = columnsByRelation(from)
  const columnsAfter = columnsByRelation(to)
  const unread = new Set([...schemasWithoutColumns(from), ...schemasWithoutColumns(to)])
  const isCompared = ({ schema }: RelationName) => !unread.has(schema)

  const known = from.tables.filter(isCompared)
  const isGone = (table: RelationName) => {
    const key = relationKey(table)
    return isCompared(table) && after.get(key)?.kind !== before.get(key)?.kind
  }
  const goesWithParent = ({ partitionOf }: SchemaTable) => !!partitionOf && isGone(partitionOf)
  const detached = known.flatMap((table) => {
    const { schema, name, partitionOf: parent } = table
    if (!parent || isGone(table)) return []
    const isOnItsOwn = after.get(relationKey(table))?.partitionOf === null
    return isOnItsOwn || isGone(parent) ? [{ schema, name, parent }] : []
  })
  const leaving = new Set(detached.map(relationKey))

  return {
    addedTables: to.tables.filter((table) => !before.has(relationKey(table))).map(named),
    droppedTables: known
      .filter((table) => !after.has(relationKey(table)) && !goesWithParent(table))
      .map(named),
    kindChanges: to.tables.filter(isCompared).flatMap(({ schema, name, kind }) => {
      const old = before.get(relationKey({ schema, name }))?.kind
      return old === undefined || old === kind ? [] : [{ schema, name, from: old, to: kind }]
    }),
    changes: to.tables.filter(isCompared).flatMap((table) => {
      const key = relationKey(table)
      const old = before.get(key)
      if (old?.kind !== table.kind) return []
      // Partitions are skipped, since their columns follow those of their table. An old snapshot may not say
      // what is a partition; then the new schema does.
      const { partitionOf } = old.partitionOf === undefined ? table : old
      if (partitionOf && !leaving.has(key)) return []
      const change = changeOf(table, columnsBefore.get(key), columnsAfter.get(key))
      return change ? [change] : []
    }),
    notCompared: [...new Set(from.tables.map(({ schema }) => schema))].filter((schema) =>
      unread.has(schema),
    ),
    detached,
  }
}

function named({ schema, name, kind }: SchemaTable): DiffRelation {
  return { schema, name, kind }
}

function changeOf(
  { schema, name, kind }: SchemaTable,
  before: readonly SchemaColumn[] = [],
  after: readonly SchemaColumn[] = [],
): TableChange | undefined {
  const isSame = ({ name, dataType, isNullable }: SchemaColumn, at: number) =>
    before[at]?.name === name &&
    before[at].dataType === dataType &&
    before[at].isNullable === isNullable
  if (before.length === after.length && after.every(isSame)) return undefined // as most of thousands are
  const oldNames = new Set(before.map((column) => column.name))
  const newColumns = new Map(after.map((column) => [column.name, column]))
  const addedCols = after.filter((column) => !oldNames.has(column.name))
  const droppedCols = before.filter((column) => !newColumns.has(column.name))
  const changesOf = <Value>(valueOf: (column: SchemaColumn) => Value): Change<Value>[] =>
    before.flatMap((column) => {
      const newColumn = newColumns.get(column.name)
      if (!newColumn || valueOf(newColumn) === valueOf(column)) return []
      return [{ name: column.name, from: valueOf(column), to: valueOf(newColumn) }]
    })
  const typeChanges = changesOf(({ dataType }) => dataType)
  const nullabilityChanges = changesOf(({ isNullable }) => isNullable)
  const lists = [addedCols, droppedCols, typeChanges, nullabilityChanges]
  if (lists.every((list) => list.length === 0)) return undefined
  return {
    schema,
    table: name,
    kind,
    addedCols,
    droppedCols,
    typeChanges,
    nullabilityChanges,
  }
}
