// What a change in the grid applies to: the loaded rows of the table tab in front. Whatever forbids editing
// is said here, in the words the user reads, before anything is staged.

import type { ColumnMeta, Row } from '../../../shared/results/query-result'
import { holdsDates, withIsoDates } from '../../../shared/imports/iso-dates'
import { engineCaps } from '../../../shared/engines/engine-caps'
import { effectiveSafeMode } from '../safe-mode/safe-mode-level'
import { activeTab } from '../tabs/patch-tab'
import type { SessionGet } from '../session/session'
import { columnsSetByServer } from '../tables/set-by-server'
import { tableColumns, tablePkNames } from '../tables/table-key'
import { pkValuesFromRow, rowKeyOf } from '../tables/row-key-of'
import type { KeyValues } from '../session/pending-edit'

export const COLUMNS_NOT_READ =
  'the columns of this table are still being read — try again in a moment'

export interface EditTarget {
  readonly tabId: string
  readonly schema: string
  readonly table: string
  readonly columns: readonly ColumnMeta[]
  readonly rows: readonly Row[]
  readonly deletedRows: ReadonlySet<number> // which are still shown
  readonly pkNames: readonly string[]
  readonly mayLackKey: boolean // SQLite lets NULL into some keys
  readonly hasColumnsLoaded: boolean // until then the key is not known
  readonly setByServer: ReadonlySet<string> // columns that take no other value
  /** A value for a column as the server will store it. */
  readonly asStored: (column: string, value: string | null) => string | null
}

/** Returns the loaded table in front, or undefined when there is none. Throws when its rows may not be edited. */
export function requireTableTarget(get: SessionGet): EditTarget | undefined {
  const { editMode, activeConfig, settings, schema: info, columnSchemas } = get()
  if (!editMode) throw new Error('edit mode is off')
  if (activeConfig?.readOnly) throw new Error('read-only connection — writes are disabled')
  if (!engineCaps(activeConfig?.engine).rowEdits) {
    throw new Error('rows cannot be edited for this engine — write SQL in the editor instead')
  }
  if (effectiveSafeMode(settings, activeConfig?.id) === 'read-only') {
    throw new Error('safe mode is read-only for this connection — editing rows is disabled')
  }
  const { id, kind, tableSchema: schema, tableName: table, queryResult } = activeTab(get()) ?? {}
  if (!id || kind !== 'table' || !schema || !table || !queryResult) return undefined
  const pkNames = tablePkNames(info, schema, table)
  return {
    tabId: id,
    schema,
    table,
    columns: queryResult.columns,
    rows: queryResult.rows,
    deletedRows: queryResult.deletedRows ?? new Set(),
    pkNames,
    mayLackKey: tableColumns(info, schema, table).some(
      ({ name, isNullable }) => isNullable && pkNames.includes(name),
    ),
    hasColumnsLoaded: columnSchemas.has(schema),
    setByServer: columnsSetByServer(info, schema, table),
    asStored: dateReader(get),
  }
}

/**
 * Returns a function that writes the dates of the table in front year first. SQLite has no dates,
 * and keeps any text as it is.
 */
export function dateReader(get: SessionGet): EditTarget['asStored'] {
  const { activeConfig, schema: info } = get()
  const { tableSchema = '', tableName = '', queryResult } = activeTab(get()) ?? {}
  const engine = activeConfig?.engine ?? 'postgres'
  if (engine !== 'postgres' && engine !== 'mysql') return (_, value) => value
  const order = engine === 'mysql' ? 'YMD' : (queryResult?.dateOrder ?? 'MDY')
  const types = new Map(
    tableColumns(info, tableSchema, tableName).map(({ name, dataType }) => [name, dataType]),
  )
  // The type of a column may be a domain with a name of its own. The result names the type behind it.
  for (const { name, dataTypeName } of queryResult?.columns ?? []) types.set(name, dataTypeName)
  return (column, value) =>
    value !== null && holdsDates(types.get(column) ?? '') ? withIsoDates(value, order) : value
}

export function requirePk(
  { pkNames, mayLackKey, columns, rows, deletedRows, hasColumnsLoaded }: EditTarget,
  row: Row,
  verb: 'edit' | 'delete',
): KeyValues {
  if (pkNames.length === 0 && !hasColumnsLoaded) {
    throw new Error(COLUMNS_NOT_READ)
  }
  if (pkNames.length === 0) {
    throw new Error(`table has no primary key — cannot ${verb} rows safely`)
  }
  const pkValues = pkValuesFromRow(columns, row, pkNames)
  if (!mayLackKey && pkNames.some((name) => pkValues?.[name] === null)) {
    throw new Error(`the server has not shown the key of this new row — refresh to ${verb} it`)
  }
  if (!pkValues) {
    throw new Error(`primary-key column is not in the result — cannot ${verb} rows safely`)
  }
  if (sharedKeys(columns, rows, deletedRows, pkNames).has(rowKeyOf(pkValues))) {
    throw new Error(`another row has the same key — cannot ${verb} this row safely`)
  }
  return pkValues
}

const sharedKeysOf = new WeakMap<readonly Row[], ReadonlySet<string>>()

/**
 * The keys that several loaded rows share, so that an edit of one would count for all of them. SQLite lets
 * NULL into a key more than once, and the number 1 beside the text '1'.
 */
function sharedKeys(
  columns: readonly ColumnMeta[],
  rows: readonly Row[],
  deletedRows: ReadonlySet<number>,
  pkNames: readonly string[],
): ReadonlySet<string> {
  const known = sharedKeysOf.get(rows)
  if (known) return known
  const seen = new Set<string>()
  const shared = new Set<string>()
  for (const [index, row] of rows.entries()) {
    if (deletedRows.has(index)) continue
    const key = rowKeyOf(pkValuesFromRow(columns, row, pkNames) ?? {})
    if (seen.has(key)) shared.add(key)
    seen.add(key)
  }
  sharedKeysOf.set(rows, shared)
  return shared
}
