// The lines that change the columns of a relation which both schemas have.

import { errorText } from '../../../shared/errors/error-text'
import type { SchemaColumn } from '../../../shared/schema/schema-info'
import { qualifiedName, quoteIdent } from '../../../shared/sql/postgres-names'
import { checkType } from '../ddl/check-type'
import { columnDefinitionSql } from '../ddl/column-sql'
import {
  columnNotes,
  columnSpecFor,
  isComputed,
  isSerial,
  sharedSequence,
  takesSerial,
} from './column-spec'
import { usesColumn } from './column-use'
import type { Change, TableChange } from './compute-diff'
import { createSequence, KIND_WORDS, takesNull } from './create-relation'
import { comment } from '../scripts/script-names'

/** `before` and `after` are all columns of the relation. */
export function alterRelation(
  change: TableChange,
  before: readonly SchemaColumn[],
  after: readonly SchemaColumn[],
): string[] {
  const { schema, table, kind, addedCols, droppedCols, typeChanges, nullabilityChanges } = change
  const relation = qualifiedName(schema, table)
  if (kind === 'view' || kind === 'matview') return [viewNote(change, relation)]

  const alter = `${kind === 'foreign' ? 'ALTER FOREIGN TABLE' : 'ALTER TABLE'} ${relation}`
  const names = new Set(after.map(({ name }) => name))
  const oldNames = new Set(before.map(({ name }) => name))
  const oldColumn = new Map(before.map((column) => [column.name, column]))
  const newColumn = new Map(after.map((column) => [column.name, column]))

  // The server refuses to change a column from which another one is computed.
  const touched = new Set([...droppedCols, ...typeChanges].map(({ name }) => name))
  const madeAgain = before.filter(
    (column) =>
      names.has(column.name) &&
      isComputed(column, oldNames) &&
      usesColumn(column.defaultExpr!, touched),
  )
  const stays = ({ name }: Change<unknown>) => !madeAgain.some((column) => column.name === name)

  const drop = ({ name }: SchemaColumn) => `${alter} DROP COLUMN ${quoteIdent(name)};`
  const add = (column: SchemaColumn) => addColumn(alter, relation, column, names)
  const isFromOthers = (column: SchemaColumn) => isComputed(column, names)
  const wasFromOthers = (column: SchemaColumn) => isComputed(column, oldNames)
  return [
    ...madeAgain.flatMap((column) => [
      comment(`${column.name} is computed from columns that change, so it is made again.`),
      '-- Its indexes, keys and comments are not.',
      drop(column),
    ]),
    ...addedCols.filter((column) => !isFromOthers(column)).flatMap(add),
    ...droppedCols.filter(wasFromOthers).map(drop),
    ...droppedCols.filter((column) => !wasFromOthers(column)).map(drop),
    ...before
      .filter((column) => losesIdentity(column, newColumn.get(column.name)))
      .map(({ name }) => `${alter} ALTER COLUMN ${quoteIdent(name)} DROP IDENTITY;`),
    ...typeChanges.filter(stays).map(({ name, from, to }) => {
      const type = `${alter} ALTER COLUMN ${quoteIdent(name)} TYPE ${typeOrAsWritten(to)}`
      return `${type}; ${comment(`was ${from}`)}`
    }),
    ...nullabilityChanges.filter(stays).map(({ name, to: isNullable }) => {
      const constraint = isNullable ? 'DROP NOT NULL' : 'SET NOT NULL'
      const sql = `${alter} ALTER COLUMN ${quoteIdent(name)} ${constraint};`
      const isInKey = isNullable && oldColumn.get(name)?.isPrimaryKey
      return isInKey ? comment(`Once the primary key of ${relation} is dropped: ${sql}`) : sql
    }),
    ...addedCols.filter(isFromOthers).flatMap(add),
    ...madeAgain.flatMap(({ name, isVirtual }) => add({ isVirtual, ...newColumn.get(name)! })),
  ]
}

function viewNote(
  { kind, addedCols, droppedCols, typeChanges }: TableChange,
  relation: string,
): string {
  const columns = [
    ...addedCols.map(({ name }) => `+${name}`),
    ...droppedCols.map(({ name }) => `-${name}`),
    ...typeChanges.map(({ name }) => `~${name}`),
  ]
  const changed = `${KIND_WORDS[kind]} ${relation} changed (${columns.join(', ')})`
  return comment(`${changed}: re-create it from its new definition.`)
}

function addColumn(
  alter: string,
  relation: string,
  column: SchemaColumn,
  names: ReadonlySet<string>,
): string[] {
  try {
    const definition = columnDefinitionSql(columnSpecFor(column, names))
    const sequence = sharedSequence(column)
    return [
      ...columnNotes(column, names),
      ...(sequence === undefined ? [] : [createSequence(sequence)]),
      `${alter} ADD COLUMN ${definition};`,
      ...(isSerial(column) && column.isNullable ? [`${takesNull(relation, column)};`] : []),
    ]
  } catch (error) {
    const reason = errorText(error)
    return [comment(`${relation}: could not generate column ${column.name} (${reason}).`)]
  }
}

/**
 * Whether the column has to drop its identity. The server allows one only for whole numbers that are never
 * NULL.
 */
function losesIdentity(before: SchemaColumn, after: SchemaColumn | undefined): boolean {
  if (!before.identity || !after || after.identity) return false
  return after.isNullable || !takesSerial(after)
}

function typeOrAsWritten(type: string): string {
  try {
    return checkType(type)
  } catch {
    return type
  }
}
