// The staged edits of a table as statements. Each names its row by the key and compares the values that the
// user saw, so that a row which someone else changed meanwhile matches nothing and is shown instead.

import type { EditStatementKind } from '../../../shared/edits/edit-batch'
import type { EditGuard } from '../../../shared/edits/edit-guard'
import { POSTGRES_DIALECT, type SqlDialect } from '../../../shared/engines/sql-dialect'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { binaryColumns } from '../tables/binary-columns'
import { cellToText } from '../tables/cell-to-text'
import { buildDeleteSql, buildInsertSql, buildUpdateSql } from '../tables/row-sql'
import type { BuiltSql } from '../tables/table-page-sql'
import { editKind, rowIdOf, type PendingEdit } from './pending-edit'
import type { ColumnTypes } from '../tables/table-key'

export interface BatchStatement {
  readonly sql: string
  readonly params: (string | null)[]
  readonly kind: EditStatementKind
  readonly label: string
}

export interface EditBatch {
  readonly updates: readonly BatchStatement[] // in the order in which they run
  readonly editIds: readonly (readonly string[])[] // of each statement, the edits that it saves
}

export interface BatchOptions {
  readonly dialect?: SqlDialect
  readonly serverVersion?: string | null
  readonly schema?: SchemaInfo | null
}

/** Deletes come first and inserts last, so that a new row may take the key of a deleted one. */
export function buildEditBatch(
  edits: readonly PendingEdit[],
  { dialect = POSTGRES_DIALECT, serverVersion, schema = null }: BatchOptions = {},
): EditBatch {
  const updates: BatchStatement[] = []
  const editIds: string[][] = []

  function add(kind: EditStatementKind, from: readonly PendingEdit[], { sql, params }: BuiltSql) {
    const [edit] = from
    const label = `${kind} ${dialect.qualify(edit?.schema, edit?.table ?? '')}`.slice(0, 500)
    updates.push({ sql, params: params as (string | null)[], kind, label })
    editIds.push(from.map(({ id }) => id))
  }

  const binaryByTable = new Map<string, ColumnTypes>()
  function tableOf(edit: PendingEdit) {
    const key = JSON.stringify([edit.schema, edit.table])
    const binary = binaryByTable.get(key) ?? binaryColumns(schema, dialect.engine, edit)
    binaryByTable.set(key, binary)
    return { dialect, schema: edit.schema, table: edit.table, binaryColumns: binary }
  }

  const guardOf = (guard: EditGuard): EditGuard =>
    isInexactFloat(dialect, serverVersion, guard.type) ? { ...guard, noEquality: true } : guard

  const deletedRows = new Set<string>()
  const updatedRows = new Map<string, PendingEdit[]>()
  const inserts: PendingEdit[] = []
  for (const edit of edits) {
    const kind = editKind(edit)
    if (kind === 'insert') {
      inserts.push(edit)
      continue
    }
    const row = rowIdOf(edit)
    if (kind === 'update') {
      const ofRow = updatedRows.get(row)
      if (ofRow) ofRow.push(edit)
      else updatedRows.set(row, [edit])
    } else if (!deletedRows.has(row)) {
      deletedRows.add(row)
      const { pkValues } = edit
      const compared = edit.unguarded ? [] : (edit.originalRow ?? [])
      const guards = compared.filter(({ column }) => !(column in pkValues)).map(guardOf)
      add('delete', [edit], buildDeleteSql({ ...tableOf(edit), pkValues, guards }))
    }
  }

  for (const [row, ofRow] of updatedRows) {
    const [first] = ofRow
    if (!first || deletedRows.has(row)) continue
    const { pkValues } = first
    const set = Object.fromEntries(ofRow.map(({ column, newValue }) => [column, newValue]))
    const guards = ofRow
      .filter(({ column, unguarded }) => !unguarded && !(column in pkValues))
      .map(({ column, oldValue, oldType: type, oldNoEquality: noEquality }) =>
        guardOf({ column, type, value: cellToText(oldValue), noEquality }),
      )
    add('update', ofRow, buildUpdateSql({ ...tableOf(first), pkValues, set, guards }))
  }

  for (const edit of inserts) {
    const { values = {}, copied } = edit
    const table = tableOf(edit)
    const isEmpty = Object.keys(values).length === 0
    const defaults = () => dialect.insertDefaults(dialect.qualify(edit.schema, edit.table))
    const built = isEmpty
      ? { sql: defaults(), params: [] }
      : buildInsertSql({ ...table, values, copied })
    add('insert', [edit], built)
  }
  return { updates, editIds }
}

/** Before version 12, PostgreSQL rounded such numbers when it wrote them. */
function isInexactFloat(
  { engine }: SqlDialect,
  serverVersion: string | null | undefined,
  type = '',
): boolean {
  const major = Number(/(\d+)\./.exec(serverVersion ?? '')?.[1] ?? Infinity)
  const isFloat = /^_?(?:float4|float8|real|double precision)(?:\[\])?$/i.test(type)
  return engine === 'postgres' && major < 12 && isFloat
}
