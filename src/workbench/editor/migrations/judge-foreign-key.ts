// What is wrong with a new foreign key? It is checked against both tables now, and at every DELETE later.

import { plainIdent } from '../../../shared/sql/postgres-names'
import type { Found } from './finding'
import type { AlterAction, AlterTable, CreateTable, Place } from './parse-ddl'
import { addIndex, validateLater, type StatementCode } from './safer-script'
import type { ScriptContext } from './script-context'
import type { RelationName } from './token-reader'

/**
 * Reports two separate things: the check of the rows that are there now, which a new table is
 * spared, and a missing index, which makes later deletes slow and so matters for new tables too.
 */
export function judgeForeignKey(
  alter: AlterTable,
  action: AlterAction,
  code: StatementCode,
  script: ScriptContext,
): Found[] {
  const { table } = alter
  if (action.kind === 'addColumn') {
    const { column } = action
    if (!column.references) return []
    const index = judgeMissingIndex(table, [column.name], action, code, script)
    // Without a default the old rows hold NULL in the new column, and NULL satisfies a foreign
    // key, so there is nothing to check.
    if (!column.defaultValue || script.isNew(table)) return index
    const message =
      `Nobody can read or write ${table.text} while every row is checked. ` +
      'Add the column first, then the foreign key NOT VALID, and validate it.'
    return [{ id: 'add-foreign-key-not-valid', message }, ...index]
  }
  if (action.kind !== 'addConstraint' || action.constraint.kind !== 'foreign key') return []
  const { constraint } = action
  // Looked up before the next line returns, because a key added NOT VALID needs the index just as
  // much.
  const index = judgeMissingIndex(table, constraint.columns, action, code, script)
  if (constraint.notValid || script.isNew(table)) return index
  // Each partition gets a constraint of its own, which would stay NOT VALID.
  const { references } = constraint
  const isPartitioned =
    script.isPartitioned(table) || (references !== undefined && script.isPartitioned(references))
  const message =
    `Nobody can write to ${table.text} or ${references?.text} while every row is checked. ` +
    'Add it NOT VALID, and validate it after that.'
  // With a partitioned table on either side the finding stays, but no fix is offered.
  const fix = isPartitioned ? undefined : validateLater(alter, constraint, code, script)
  return [{ id: 'add-foreign-key-not-valid', message, fix }, ...index]
}

/**
 * A key may stand beside its column or among the constraints of the table, so both lists are read.
 * The column or the constraint is passed on as the place to mark.
 */
export function judgeCreateTable(
  { table, columns, constraints }: CreateTable,
  code: StatementCode,
  script: ScriptContext,
): Found[] {
  return [
    ...columns.flatMap((column) =>
      column.references ? judgeMissingIndex(table, [column.name], column, code, script) : [],
    ),
    ...constraints.flatMap((constraint) =>
      constraint.kind === 'foreign key'
        ? judgeMissingIndex(table, constraint.columns, constraint, code, script)
        : [],
    ),
  ]
}

function judgeMissingIndex(
  table: RelationName,
  columns: readonly string[],
  { start, end }: Place,
  code: StatementCode,
  script: ScriptContext,
): Found[] {
  // Only a plain false is reported. Any other answer, including one that leaves the matter open,
  // keeps the linter quiet.
  if (script.hasIndexOn(table, columns) !== false) return []
  const list = columns.map(plainIdent).join(', ')
  const message =
    `Each DELETE in the referenced table reads all of ${table.text} to look for rows that point to it. ` +
    `Create an index on (${list}).`
  const fix = addIndex(table, list, code, script)
  return [{ id: 'fk-missing-index', message, place: { start, end }, fix }]
}
