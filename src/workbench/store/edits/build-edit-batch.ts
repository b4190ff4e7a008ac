// Builds the statements that save the staged edits of a table. Each finds its row by the key and compares the
// values that the user saw. So a row that someone else has changed matches nothing, and is shown instead.

import type { EditStatement, EditStatementKind } from '../../../shared/edits/edit-batch'
import type { EditGuard } from '../../../shared/edits/edit-guard'
import { POSTGRES_DIALECT, type SqlDialect } from '../../../shared/engines/sql-dialect'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { binaryColumns } from '../tables/binary-columns'
import { ownValue } from '../tables/own-value'
import {
  buildDeleteSql,
  buildInsertSql,
  buildRowLookupSql,
  buildUpdateSql,
} from '../tables/row-sql'
import type { BuiltSql } from '../tables/table-page-sql'
import {
  rowIdOf,
  type ChangedCell,
  type ExistingRowEdit,
  type NewRow,
  type PendingEdit,
} from './pending-edit'
import {
  findTable,
  operatorSchemas,
  starOf,
  tableColumns,
  tablePkNames,
  type ColumnTypes,
} from '../tables/table-key'

export interface BatchStatement extends EditStatement {
  readonly params: (string | null)[]
  readonly kind: EditStatementKind
}

export interface EditBatch {
  readonly updates: readonly BatchStatement[] // in the order in which they run
  readonly editIds: readonly (readonly string[])[] // of each statement, the edits that it saves
}

interface KnownColumns {
  readonly names: ReadonlySet<string> // empty while they have not been read
  readonly binary: ColumnTypes
  readonly operators: ColumnTypes
  readonly key: string[]
}

export interface BatchOptions {
  readonly dialect?: SqlDialect
  readonly schema?: SchemaInfo | null
  readonly watched?: ReadonlySet<string> // edits that found no row last time: their statements also ask the server why
}

/**
 * Builds the statements of a commit. Deletes come first and inserts last, so that a new row may take
 * the key of a deleted one.
 */
export function buildEditBatch(
  edits: readonly PendingEdit[],
  { dialect = POSTGRES_DIALECT, schema = null, watched }: BatchOptions = {},
): EditBatch {
  const updates: BatchStatement[] = []
  const editIds: string[][] = []

  function add(
    kind: EditStatementKind,
    from: readonly [PendingEdit, ...PendingEdit[]],
    { sql, params }: BuiltSql,
    more?: Pick<EditStatement, 'returning' | 'watch'>,
  ) {
    const [{ schema, table }] = from
    const label = `${kind} ${dialect.qualify(schema, table)}`.slice(0, 500)
    const about = { kind, label, table: { schema, name: table } }
    updates.push({ sql, params: params as (string | null)[], ...about, ...more })
    editIds.push(from.map(({ id }) => id))
  }

  /**
   * Adds the statement that changes or deletes one row. For a watched edit, it finds the row by the key
   * alone, and queries beside it show whether the row is still as it was loaded.
   */
  function addGuarded(
    kind: ExistingRowEdit['kind'],
    from: readonly [ExistingRowEdit, ...ExistingRowEdit[]],
    guards: readonly EditGuard[],
    buildSql: (row: ReturnType<typeof rowOf> & { guards: readonly EditGuard[] }) => BuiltSql,
  ) {
    const row = rowOf(from[0])
    if (!from.some(({ id }) => watched?.has(id)))
      return add(kind, from, buildSql({ ...row, guards }))
    const lookUp = (guarded: readonly EditGuard[], select: string) =>
      buildRowLookupSql({ ...row, guards: guarded, currentRead: true, select: [select] })
    const star = starOf(schema, row.schema, row.table, dialect)
    const mayMove = findTable(schema, row.schema, row.table)?.implicitRowid !== undefined
    const watch = {
      asLoaded: lookUp(guards, '1'),
      row: lookUp([], star),
      ...(mayMove && { mayMove }),
    } as EditStatement['watch']
    add(kind, from, buildSql({ ...row, guards: [] }), { watch })
  }

  const known = new Map<string, KnownColumns>()
  function columnsOf(edit: PendingEdit) {
    const table = JSON.stringify([edit.schema, edit.table])
    const columns = known.get(table) ?? {
      names: new Set(tableColumns(schema, edit.schema, edit.table).map(({ name }) => name)),
      binary: binaryColumns(schema, dialect.engine, edit),
      operators: operatorSchemas(schema, edit),
      key: tablePkNames(schema, edit.schema, edit.table),
    }
    known.set(table, columns)
    return columns
  }
  function tableOf(edit: PendingEdit) {
    const { binary, operators } = columnsOf(edit)
    const columns = { binaryColumns: binary, operatorSchemas: operators }
    return { dialect, schema: edit.schema, table: edit.table, ...columns }
  }

  const rowOf = (edit: ExistingRowEdit) => ({ ...tableOf(edit), pkValues: edit.pkValues })

  /** The loaded values that the row must still have in the columns that are not its key, and not dropped since. */
  function guardsOf(edit: ExistingRowEdit): EditGuard[] {
    const { originalRow = [], pkValues, unguarded } = edit
    if (unguarded) return []
    const { names } = columnsOf(edit)
    const isThere = (column: string) => names.size === 0 || names.has(column)
    return originalRow.filter(({ column }) => !Object.hasOwn(pkValues, column) && isThere(column))
  }

  const deletedRows = new Set<string>()
  const updatedRows = new Map<string, [ChangedCell, ...ChangedCell[]]>()
  const inserts: NewRow[] = []
  for (const edit of edits) {
    if (edit.kind === 'insert') {
      inserts.push(edit)
      continue
    }
    const row = rowIdOf(edit)
    if (edit.kind === 'update') {
      const ofRow = updatedRows.get(row)
      if (ofRow) ofRow.push(edit)
      else updatedRows.set(row, [edit])
    } else if (!deletedRows.has(row)) {
      deletedRows.add(row)
      addGuarded('delete', [edit], guardsOf(edit), buildDeleteSql)
    }
  }

  for (const [row, ofRow] of updatedRows) {
    if (deletedRows.has(row)) continue
    const [{ pkValues }] = ofRow
    const set = Object.fromEntries(ofRow.map(({ column, newValue }) => [column, newValue]))
    const edited = ofRow
      .filter(({ column, unguarded }) => !unguarded && !Object.hasOwn(pkValues, column))
      .map(({ column, oldValue: value, oldType: type, oldNoEquality: noEquality }) => ({
        column,
        type,
        value,
        noEquality,
      }))
    // Edits from before and after a reload may expect different values, since a row id can come to stand for
    // another row. All of them are compared.
    const all = [...edited, ...ofRow.flatMap(guardsOf)].map((guard): EditGuard => {
      const doubted = ofRow.find((edit) => edit.maybeCommitted && edit.column === guard.column)
      return doubted ? { ...guard, orValue: doubted.newValue } : guard
    })
    const guards = [
      ...new Map(all.map((guard) => [JSON.stringify([guard.column, guard.value]), guard])).values(),
    ]
    addGuarded('update', ofRow, guards, (rest) => buildUpdateSql({ ...rest, set }))
  }

  for (const edit of inserts) {
    const { values, copied } = edit
    const table = tableOf(edit)
    const isEmpty = Object.keys(values).length === 0
    const defaults = () => dialect.insertDefaults(dialect.qualify(edit.schema, edit.table))
    const built = isEmpty
      ? { sql: defaults(), params: [] }
      : buildInsertSql({ ...table, values, copied })
    const { key } = columnsOf(edit)
    const isMade = key.some((name) => (ownValue(values, name) ?? null) === null)
    const returning = isMade && { returning: key.map(dialect.quoteIdent).join(', ') }
    add('insert', [edit], built, { ...returning })
  }
  return { updates, editIds }
}
