// The lines that make a relation which only the new schema has, or that say why they cannot.

import { errorText } from '../../../shared/errors/error-text'
import { keyColumns } from '../../../shared/schema/key-columns'
import type {
  SchemaColumn,
  SchemaConstraint,
  SchemaTable,
} from '../../../shared/schema/schema-info'
import { qualifiedName, quoteIdent } from '../../../shared/sql/postgres-names'
import type { ConstraintSpec } from '../../store/structure/structure-parts'
import { buildCreateTable } from '../ddl/create-table'
import { constraintSql } from '../ddl/constraint-sql'
import { columnNotes, columnSpecFor, isSerial, sharedSequence } from './column-spec'
import { comment } from '../scripts/script-names'
import type { RelationName } from '../../../shared/schema/relation-key'
import { targetOf, type ForeignKey } from './foreign-keys'

/**
 * Builds the CREATE TABLE of an added relation from its snapshot columns, or gives up with SQL
 * comments that tell the user what to do by hand. createRelation rules out the cases it cannot
 * write, then gathers column notes and statements, and keeps defaults and foreign keys in lists of
 * their own for the caller to place later. tableStatements and takesNull return statements without
 * a semicolon, while the other builders end theirs.
 */
export interface CreatedRelation {
  readonly isMade: boolean // false when a comment leaves it to the user
  readonly lines: readonly string[]
  readonly defaults: readonly string[] // to be set once all relations exist, with the sequences of their columns
  readonly foreignKeys: readonly AddedKey[] // the same
}

export interface AddedKey {
  readonly target: RelationName
  readonly sql: string
}

export function createRelation(
  table: Pick<SchemaTable, 'schema' | 'name' | 'kind' | 'partitionOf'>,
  columns: readonly SchemaColumn[],
  foreignKeys: readonly ForeignKey[],
  constraints: readonly SchemaConstraint[] = [],
): CreatedRelation {
  const relation = qualifiedName(table.schema, table.name)
  // Each line goes through comment, so that it stays text in the script, and the empty lists keep
  // later steps from altering a relation that was not made.
  const note = (...lines: string[]) => ({
    isMade: false,
    defaults: [],
    foreignKeys: [],
    lines: lines.map(comment),
  })
  // Tested before the kind, because a partition can itself be of kind 'table' and would otherwise
  // be created as a table of its own.
  if (table.partitionOf) {
    const parent = qualifiedName(table.partitionOf.schema, table.partitionOf.name)
    return note(
      `${relation} is a partition of ${parent}: attach it with`,
      `  CREATE TABLE ${relation} PARTITION OF ${parent} FOR VALUES …;  -- bounds are not in snapshots`,
    )
  }
  if (table.kind !== 'table') {
    return note(
      `${KIND_WORDS[table.kind]} ${relation} was added, but snapshots do not store its definition.`,
      'Copy it from the source database (pg_get_viewdef / pg_dump -t) and create it here.',
    )
  }
  if (columns.length === 0) {
    return note(`${relation}: no columns in the snapshot, cannot generate CREATE TABLE.`)
  }
  // Lines are returned only when all of them could be built: an error in one column leaves a
  // single comment, not half a relation.
  try {
    const names = new Set(columns.map(({ name }) => name))
    // The constraints serve only this test. With a PRIMARY KEY among them the key is left out of
    // CREATE TABLE, as PostgreSQL refuses a second one.
    const hasOwnKey = constraints.some(({ definition }) => definition.startsWith('PRIMARY KEY'))
    const lines = [
      ...columns.flatMap((column) => columnNotes(column, names)),
      ...tableStatements(table, columns, hasOwnKey).map((sql) => `${sql};`),
    ]
    const defaults = columns.flatMap((column) => sharedDefault(relation, column))
    return { isMade: true, lines, defaults, foreignKeys: foreignKeys.map(addedKey) }
  } catch (error) {
    return note(`${relation}: could not generate CREATE TABLE (${errorText(error)}).`)
  }
}

/**
 * The sequence comes first because the default refers to it. tableStatements gives the same
 * columns no default, so this is where they get it.
 */
function sharedDefault(relation: string, column: SchemaColumn): string[] {
  const sequence = sharedSequence(column)
  if (sequence === undefined) return []
  const alter = `ALTER TABLE ${relation} ALTER COLUMN ${quoteIdent(column.name)}`
  return [createSequence(sequence), `${alter} SET DEFAULT ${column.defaultExpr};`]
}

/**
 * Two columns may draw on one sequence, so it may be asked for twice. The name goes in as it
 * stands and must already be quoted.
 */
export function createSequence(name: string): string {
  return `CREATE SEQUENCE IF NOT EXISTS ${name};`
}

/**
 * Prefers the server's definition, and falls back to the single fields when the name or the
 * definition is unknown.
 */
export function addedKey(key: ForeignKey): AddedKey {
  const owner = qualifiedName(key.schema, key.table)
  const { name, definition } = key
  const sql =
    name !== undefined && definition !== undefined
      ? constraintStatement({ schema: key.schema, table: key.table, name, definition })
      : `ALTER TABLE ${owner} ADD ${constraintSql(key)};`
  return { target: targetOf(key), sql }
}

export function constraintStatement({ schema, table, name, definition }: SchemaConstraint): string {
  return `ALTER TABLE ${qualifiedName(schema, table)} ADD CONSTRAINT ${quoteIdent(name)} ${definition};`
}

export const KIND_WORDS: Readonly<Record<SchemaTable['kind'], string>> = {
  table: 'table',
  view: 'view',
  matview: 'materialized view',
  foreign: 'foreign table',
  partitioned: 'partitioned table',
}

function tableStatements(
  { schema, name }: Pick<SchemaTable, 'schema' | 'name'>,
  columns: readonly SchemaColumn[],
  hasOwnKey: boolean, // it is added afterwards, in the server's words
): string[] {
  const names = new Set(columns.map((column) => column.name))
  const key = hasOwnKey ? [] : keyColumns(columns).map((column) => column.name)
  const constraints: ConstraintSpec[] = key.length > 0 ? [{ type: 'primary', columns: key }] : []
  // The null comes after the spread, so it replaces whatever default columnSpecFor gave.
  const specs = columns.map((column) => ({
    ...columnSpecFor(column, names),
    ...(sharedSequence(column) !== undefined && { default: null }),
  }))
  const table = qualifiedName(schema, name)
  // A serial column is NOT NULL from the start, so a nullable one needs a second statement after
  // CREATE TABLE. Key columns are skipped, as PostgreSQL does not let them take NULL.
  return [
    ...buildCreateTable({ schema, name, columns: specs, constraints }),
    ...columns
      .filter((column) => isSerial(column) && column.isNullable && !column.isPrimaryKey)
      .map((column) => takesNull(table, column)),
  ]
}

/** Lets a column take NULL that the server has made NOT NULL by itself. */
export function takesNull(table: string, { name }: Pick<SchemaColumn, 'name'>): string {
  return `ALTER TABLE ${table} ALTER COLUMN ${quoteIdent(name)} DROP NOT NULL`
}
