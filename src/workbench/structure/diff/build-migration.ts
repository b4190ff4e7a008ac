// The script that makes the old schema like the new one, for people to read and to run themselves. What a
// schema does not tell, such as the query of a view, stays a comment.

import type { SchemaConstraint, SchemaIndex, SchemaInfo } from '../../../shared/schema/schema-info'
import { qualifiedName, quoteIdent } from '../../../shared/sql/postgres-names'
import { groupBy } from '../../base/group-by'
import { alterRelation } from './alter-relation'
import { usesColumn } from './column-use'
import type { DetachedPartition, DiffRelation, SchemaDiff, TableChange } from './compute-diff'
import { addedKey, constraintStatement, createRelation, type AddedKey } from './create-relation'
import { neededFirst } from './needed-first'
import { comment } from '../scripts/script-names'
import { ownerKey, relationKey, type RelationName } from '../../../shared/schema/relation-key'
import { columnsByRelation } from '../columns-by-relation'
import { foreignKeysByRelation, targetOf, type ForeignKey } from './foreign-keys'

const WARNING = [
  '-- WARNING: this script drops objects or changes column types and can lose data.',
  '-- Review every statement and run it inside a transaction on a copy first.',
  '',
]

export function buildMigration(diff: SchemaDiff, from: SchemaInfo, to: SchemaInfo): string {
  const { addedTables, droppedTables, kindChanges, changes, detached, notCompared } = diff
  const columnsBefore = columnsByRelation(from)
  const columnsAfter = columnsByRelation(to)
  const tablesAfter = new Map(to.tables.map((table) => [relationKey(table), table]))
  const keysAfter = foreignKeysByRelation(to)
  const indexesAfter = groupBy(to.indexes ?? [], ownerKey)
  const constraintsAfter = groupBy(
    (to.constraints ?? []).filter(({ definition }) => !definition.startsWith('FOREIGN KEY')),
    ownerKey,
  )

  const changed = kindChanges.map(({ schema, name, to: kind }) => ({ schema, name, kind }))
  const created = [...addedTables, ...changed].map((relation) => {
    const key = relationKey(relation)
    const table = tablesAfter.get(key) ?? relation
    const keys = keysAfter.get(key) ?? []
    const columns = columnsAfter.get(key) ?? []
    return { key, ...createRelation(table, columns, keys, constraintsAfter.get(key)) }
  })
  const made = created.filter(({ isMade }) => isMade)
  const constraints = made.flatMap(({ key }) => constraintsAfter.get(key) ?? [])
  const ofConstraints = new Set(
    constraints.filter(({ definition }) => !definition.startsWith('CHECK')).map(relationKey),
  )
  const indexes = made
    .flatMap(({ key }) => indexesAfter.get(key) ?? [])
    .filter((index) => !index.primary && !ofConstraints.has(relationKey(index)))

  const obstacles = keysInTheWay(diff, from, to)
  const createdKeys = new Set(created.map(({ key }) => key))
  const keptObstacles = obstacles.flatMap((old) => {
    const keys = createdKeys.has(ownerKey(old)) ? undefined : keysAfter.get(ownerKey(old))
    return keys?.filter(({ name }) => name === old.name) ?? []
  })
  const foreignKeys = [
    ...made.flatMap((table) => table.foreignKeys),
    ...keptObstacles.map(addedKey),
  ]
  const left = new Set(created.filter(({ isMade }) => !isMade).map(({ key }) => key))
  const targets = new Set(foreignKeys.map(({ target }) => relationKey(target)))
  const isReferenced = (index: SchemaIndex) => index.unique && targets.has(ownerKey(index))

  const droppedViews = droppedTables.filter(isView)
  const [early, late] = dropsByTime(
    droppedTables.filter((table) => !isView(table)),
    from,
    [...indexes, ...constraints],
  )

  const needed = neededFirst(diff, from, to)
  const lines = [
    ...(isDestructive(diff) ? WARNING : []),
    ...notCompared.map((schema) =>
      comment(`Schema ${schema} was not compared: the columns of one side were never loaded.`),
    ),
    ...(needed.length > 0 ? [comment(`To be made before this runs: ${needed.join(', ')}.`)] : []),
    ...leftOut(made.length > 0, diff, to),
    ...dropViews(droppedViews),
    ...obstacles.map(dropKey),
    ...[...detached, ...referencedPartitions(droppedTables, from)].map(detachStatement),
    ...kindChanges.map(({ schema, name, from: kind }) => dropStatement({ schema, name, kind })),
    ...created.flatMap((relation) => relation.lines),
    ...created.flatMap((relation) => relation.defaults),
    ...changes.flatMap((change) => {
      const key = ownerKey(change)
      const lines = alterRelation(change, columnsBefore.get(key) ?? [], columnsAfter.get(key) ?? [])
      const parts = [
        ...(keysAfter.get(key) ?? []),
        ...(indexesAfter.get(key) ?? []),
        ...(constraintsAfter.get(key) ?? []),
      ]
      return [...lines, ...leftOutOfColumns(change, parts)]
    }),
    ...early.map(dropStatement),
    ...constraints.map(constraintStatement),
    ...indexes.filter(isReferenced).map(indexStatement),
    ...foreignKeys.map((key) => keyStatement(key, left)),
    ...indexes.filter((index) => !isReferenced(index)).map(indexStatement),
    ...late.map(dropStatement),
  ]
  return lines.join('\n') || '-- no changes in tables and columns'
}

/** Names what new tables and columns have in the new schema, and the script does not write. */
function leftOut(hasNewTables: boolean, { changes }: SchemaDiff, to: SchemaInfo): string[] {
  const hasNewColumns = changes.some(
    ({ kind, addedCols }) => addedCols.length > 0 && !isView({ kind }),
  )
  return [
    ...(hasNewTables
      ? [
          '-- New tables come without triggers, rules, row security, rights, comments, inheritance, storage options',
          '-- and the start and step of their sequences: copy these from the source database.',
        ]
      : []),
    ...((hasNewTables || hasNewColumns) && !to.constraints
      ? [
          '-- This snapshot does not tell collations, check and exclusion constraints, nor which keys are',
          '-- DEFERRABLE, NOT ENFORCED or WITHOUT OVERLAPS: copy these, too.',
        ]
      : []),
  ]
}

function isView({ kind }: Pick<DiffRelation, 'kind'>): boolean {
  return kind === 'view' || kind === 'matview'
}

/** Names the keys, indexes and constraints that new columns of an existing table have in the new schema. */
function leftOutOfColumns(
  { schema, table, kind, addedCols }: TableChange,
  parts: readonly (ForeignKey | SchemaIndex | SchemaConstraint)[],
): string[] {
  if (isView({ kind })) return []
  const added = new Set(addedCols.map(({ name }) => name))
  const uses = (part: ForeignKey | SchemaIndex | SchemaConstraint) =>
    'columns' in part
      ? part.columns.some((column) => added.has(column))
      : usesColumn(part.definition.replace(/^CREATE .*? USING \w+/, ''), added)
  const names = new Set(parts.filter(uses).map(({ name = 'a foreign key' }) => name))
  if (names.size === 0) return []
  const relation = qualifiedName(schema, table)
  return [comment(`To be added to the new columns of ${relation}: ${[...names].join(', ')}.`)]
}

function isDestructive({ droppedTables, kindChanges, changes }: SchemaDiff): boolean {
  return (
    droppedTables.length > 0 ||
    kindChanges.length > 0 ||
    changes.some(({ droppedCols, typeChanges }) => droppedCols.length + typeChanges.length > 0)
  )
}

/**
 * Returns the foreign keys that refer to something that is dropped. The server would refuse to drop it before
 * them.
 */
function keysInTheWay(diff: SchemaDiff, from: SchemaInfo, to: SchemaInfo): ForeignKey[] {
  const kinds = new Map(to.tables.map((table) => [relationKey(table), table.kind]))
  const isCompared = ({ schema }: { schema: string }) => !diff.notCompared.includes(schema)
  const gone = new Set(
    from.tables
      .filter((table) => isCompared(table) && kinds.get(relationKey(table)) !== table.kind)
      .map(relationKey),
  )
  const droppedColumns = new Map(
    diff.changes.map((change) => [ownerKey(change), change.droppedCols.map(({ name }) => name)]),
  )
  return [...foreignKeysByRelation(from).values()].flat().filter((key) => {
    const target = relationKey(targetOf(key))
    if (target === ownerKey(key) || !isCompared(key)) return false
    const columns = droppedColumns.get(target) ?? []
    return gone.has(target) || key.refColumns.some((column) => columns.includes(column))
  })
}

/**
 * Returns the dropped partitions that a foreign key refers to. The server drops them only after they are
 * detached.
 */
function referencedPartitions(
  dropped: readonly DiffRelation[],
  from: SchemaInfo,
): DetachedPartition[] {
  const droppedNames = new Set(dropped.map(relationKey))
  const referenced = new Set(
    from.foreignKeys.map(({ refSchema, refTable }) =>
      relationKey({ schema: refSchema, name: refTable }),
    ),
  )
  return from.tables.flatMap((table) => {
    const { schema, name, partitionOf: parent } = table
    const key = relationKey(table)
    return parent && droppedNames.has(key) && referenced.has(key) ? [{ schema, name, parent }] : []
  })
}

function detachStatement({ parent, ...partition }: DetachedPartition): string {
  const table = qualifiedName(parent.schema, parent.name)
  return `ALTER TABLE ${table} DETACH PARTITION ${qualifiedName(partition.schema, partition.name)};`
}

function dropKey({ schema, table, name, columns }: ForeignKey): string {
  const owner = qualifiedName(schema, table)
  return name === undefined
    ? comment(
        `Drop the foreign key of ${owner} (${columns.join(', ')}) first: its name is not known.`,
      )
    : `ALTER TABLE ${owner} DROP CONSTRAINT ${quoteIdent(name)};`
}

function keyStatement({ target, sql }: AddedKey, left: ReadonlySet<string>): string {
  const isThere = !left.has(relationKey(target))
  return isThere
    ? sql
    : comment(`Once ${qualifiedName(target.schema, target.name)} is there: ${sql}`)
}

function indexStatement({ definition }: SchemaIndex): string {
  return `${definition.replace(/;\s*$/, '')};`
}

/**
 * Splits the dropped tables into those to drop before the new indexes are made, and those to drop last. A
 * renamed table counts as dropped and added, and both have indexes of the same names.
 */
function dropsByTime(
  dropped: readonly DiffRelation[],
  from: SchemaInfo,
  newIndexes: readonly RelationName[], // also those of constraints
): [early: DiffRelation[], late: DiffRelation[]] {
  if (dropped.length === 0) return [[], []]
  const newNames = new Set(newIndexes.map(relationKey))
  const inTheWay = new Set(
    (from.indexes ?? []).filter((index) => newNames.has(relationKey(index))).map(ownerKey),
  )
  const isEarly = (table: DiffRelation) => inTheWay.has(relationKey(table))
  return [dropped.filter(isEarly), dropped.filter((table) => !isEarly(table))]
}

/**
 * Drops all views of a kind in one statement. One by one, the server could refuse a view that another one
 * reads.
 */
function dropViews(views: readonly DiffRelation[]): string[] {
  return (['view', 'matview'] as const).flatMap((kind) => {
    const names = views
      .filter((view) => view.kind === kind)
      .map(({ schema, name }) => qualifiedName(schema, name))
    return names.length > 0 ? [`${DROP[kind]} ${names.join(', ')};`] : []
  })
}

const DROP: Readonly<Record<DiffRelation['kind'], string>> = {
  view: 'DROP VIEW',
  matview: 'DROP MATERIALIZED VIEW',
  foreign: 'DROP FOREIGN TABLE',
  table: 'DROP TABLE',
  partitioned: 'DROP TABLE',
}

function dropStatement({ schema, name, kind }: DiffRelation): string {
  return `${DROP[kind]} ${qualifiedName(schema, name)};`
}
