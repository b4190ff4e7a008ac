// Builds the statements that save the staged edits of a table. Each finds its row by the key and compares the
// values that the user saw. So a row that someone else has changed matches nothing, and is shown instead.

import type { EditStatement, EditStatementKind, RowLookup } from '../../../shared/edits/edit-batch'
import type { EditGuard } from '../../../shared/edits/edit-guard'
import { POSTGRES_DIALECT, type SqlDialect } from '../../../shared/engines/sql-dialect'
import { keyColumns } from '../../../shared/schema/key-columns'
import type { ColumnMeta } from '../../../shared/results/query-result'
import type { SchemaColumn, SchemaInfo } from '../../../shared/schema/schema-info'
import { binaryColumns } from '../tables/binary-columns'
import { ownValue } from '../../base/own-value'
import {
  buildDeleteSql,
  buildInsertSql,
  buildRowLookupSql,
  buildRowsLookupSql,
  buildUpdateSql,
} from '../tables/row-sql'
import type { BuiltSql } from '../tables/table-page-sql'
import {
  rowIdOf,
  type ChangedCell,
  type ExistingRowEdit,
  type NewRow,
  type PendingEdit,
  type KeyValues,
} from '../session/pending-edit'
import { isOld } from '../tables/reading'
import {
  findTable,
  operatorSchemas,
  starOf,
  tableColumns,
  type ColumnTypes,
} from '../tables/table-key'

export interface BatchStatement extends EditStatement {
  readonly params: (string | null)[]
  readonly kind: EditStatementKind
}

export interface EditBatch {
  readonly updates: readonly BatchStatement[] // in the order in which they run
  readonly editIds: readonly (readonly string[])[] // of each statement, the edits that it saves
  readonly wholeRows: ReadonlySet<string> // edits that compare all of their row
  readonly columns: readonly ColumnMeta[] // in which it returns new and changed rows
}

interface KnownColumns {
  readonly names: ReadonlySet<string> // empty while they have not been read
  readonly binary: ColumnTypes
  readonly operators: ColumnTypes
  readonly rowId: string | undefined // where only that names a row, and may come to stand for another one
}

const ROWS_PER_LOOKUP = 100 // the server compares each with all

export interface BatchOptions {
  readonly dialect?: SqlDialect
  readonly columns?: readonly ColumnMeta[] // of the grid: new and changed rows come back in them
  readonly schema?: SchemaInfo | null
  readonly watched?: ReadonlySet<string> // edits that found no row last time: their statements also ask the server why
}

/**
 * Builds the statements of a commit. Deletes come first and inserts last, so that a new row may take
 * the key of a deleted one.
 */
export function buildEditBatch(
  edits: readonly PendingEdit[],
  { dialect = POSTGRES_DIALECT, columns = [], schema = null, watched }: BatchOptions = {},
): EditBatch {
  const updates: BatchStatement[] = []
  const wholeRows = new Set<string>()
  const editIds: string[][] = []

  function add(
    kind: EditStatementKind,
    from: readonly [PendingEdit, ...PendingEdit[]],
    { sql, params }: BuiltSql,
    more?: Pick<EditStatement, 'returning' | 'newRow' | 'watch'>,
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
    const mayMove = columnsOf(from[0]).rowId !== undefined
    const watch = {
      asLoaded: lookUp(guards, '1'),
      row: lookUp([], star),
      ...(mayMove && { mayMove }),
    } as EditStatement['watch']
    add(kind, from, buildSql({ ...row, guards: [] }), { watch })
  }

  const known = new Map<string, KnownColumns>()
  function columnsOf(edit: PendingEdit): KnownColumns {
    const table = JSON.stringify([edit.schema, edit.table])
    const found = known.get(table) ?? {
      names: new Set(tableColumns(schema, edit.schema, edit.table).map(({ name }) => name)),
      binary: binaryColumns(schema, dialect.engine, edit),
      operators: operatorSchemas(schema, edit),
      rowId: findTable(schema, edit.schema, edit.table)?.implicitRowid,
    }
    known.set(table, found)
    return found
  }
  function tableOf(edit: PendingEdit) {
    const { binary, operators } = columnsOf(edit)
    const about = { binaryColumns: binary, operatorSchemas: operators }
    return { dialect, schema: edit.schema, table: edit.table, ...about }
  }

  const rowOf = (edit: ExistingRowEdit) => ({ ...tableOf(edit), pkValues: edit.pkValues })

  /**
   * Whether all of the loaded row is compared. An update alone compares only its own cells, so that others may work on
   * the same row, unless the key may have come to stand for another one.
   */
  function comparesRow(edit: ExistingRowEdit): boolean {
    if (edit.unguarded) return false
    const hasOnlyRowId = columnsOf(edit).rowId !== undefined
    return edit.kind === 'delete' || hasOnlyRowId || isOld(edit.reading, edit.connectionGen)
  }

  /** The loaded values that the row must still have in the columns that are not its key, and not dropped since. */
  function guardsOf(edit: ExistingRowEdit): EditGuard[] {
    const { originalRow = [], pkValues } = edit
    if (!comparesRow(edit)) return []
    wholeRows.add(edit.id)
    return originalRow.filter(
      ({ column }) => !Object.hasOwn(pkValues, column) && isThere(edit, column),
    )
  }

  function isThere(edit: PendingEdit, column: string): boolean {
    const { names } = columnsOf(edit)
    return names.size === 0 || names.has(column)
  }

  /** The columns of the grid as SQL. One that was dropped since keeps its place. */
  function selectOf(edit: PendingEdit): string[] {
    const { rowId } = columnsOf(edit)
    return columns.map(({ name }) =>
      name === rowId || isThere(edit, name) ? dialect.quoteIdent(name) : 'NULL',
    )
  }

  /** What returns a new row. MySQL itself cannot, and finds the row by its key. */
  function returnedRow(edit: NewRow): Pick<EditStatement, 'returning' | 'newRow'> {
    const select = selectOf(edit)
    const returning = { returning: select.join(', ') }
    if (dialect.engine !== 'mysql') return returning
    const key = keyColumns(tableColumns(schema, edit.schema, edit.table))
    const valueOf = ({ name }: SchemaColumn) => ownValue(edit.values, name) ?? null
    const made = key.filter((column) => valueOf(column) === null)
    const [numbered] = made
    const isFound = key.length > 0 && made.every(({ identity }) => identity)
    if (!isFound) return returning
    const given = key.filter((column) => column !== numbered)
    const pkValues = Object.fromEntries(given.map((column) => [column.name, valueOf(column)]))
    const row = { ...tableOf(edit), pkValues, numbered: numbered?.name, select }
    return { ...returning, newRow: buildRowLookupSql(row) as RowLookup }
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

  const changedRows: { place: number; pkValues: KeyValues }[] = []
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
    const newKey = Object.entries(pkValues).map(([name, value]) => [
      name,
      ownValue(set, name) ?? value,
    ])
    changedRows.push({ place: updates.length, pkValues: Object.fromEntries(newKey) as KeyValues })
    addGuarded('update', ofRow, guards, (rest) => buildUpdateSql({ ...rest, set }))
  }
  const [changed] = [...updatedRows.values()].flat() // all edits are of one table
  while (changed && columns.length > 0 && changedRows.length > 0) {
    const some = changedRows.splice(0, ROWS_PER_LOOKUP)
    const lookup = buildRowsLookupSql({ ...tableOf(changed), select: selectOf(changed) }, some)
    const last = some.at(-1)!.place
    updates[last] = { ...updates[last]!, changedRows: lookup as RowLookup }
  }

  for (const edit of inserts) {
    const { values, copied } = edit
    const table = tableOf(edit)
    const isEmpty = Object.keys(values).length === 0
    const defaults = () => dialect.insertDefaults(dialect.qualify(edit.schema, edit.table))
    const built = isEmpty
      ? { sql: defaults(), params: [] }
      : buildInsertSql({ ...table, values, copied })
    add('insert', [edit], built, columns.length > 0 ? returnedRow(edit) : undefined)
  }
  return { updates, editIds, columns, wholeRows }
}
