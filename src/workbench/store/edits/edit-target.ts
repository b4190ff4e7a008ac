// What a change in the grid applies to: the loaded rows of the table tab in front. Whatever forbids editing
// is said here, in the words the user reads, before anything is staged.

import type { ColumnMeta, Row } from '../../../shared/results/query-result'
import { engineCaps } from '../../../shared/engines/engine-caps'
import { effectiveSafeMode } from '../safe-mode/safe-mode-level'
import { activeTab } from '../tabs/patch-tab'
import type { SessionGet } from '../session'
import { columnsSetByServer } from '../tables/set-by-server'
import { tablePkNames } from '../tables/table-key'
import { pkValuesFromRow, type KeyValues } from './row-key-of'

export const COLUMNS_NOT_READ =
  'the columns of this table are still being read — try again in a moment'

export interface EditTarget {
  readonly tabId: string
  readonly schema: string
  readonly table: string
  readonly columns: readonly ColumnMeta[]
  readonly rows: readonly Row[]
  readonly pkNames: readonly string[]
  readonly hasColumnsLoaded: boolean // until then the key is not known
  readonly setByServer: ReadonlySet<string> // columns that take no other value
}

/** Undefined when no loaded table is in front. Fails when its rows may not be edited. */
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
  return {
    ...{ tabId: id, schema, table },
    columns: queryResult.columns,
    rows: queryResult.rows,
    pkNames: tablePkNames(info, schema, table),
    hasColumnsLoaded: columnSchemas.has(schema),
    setByServer: columnsSetByServer(info, schema, table),
  }
}

export function requirePk(
  { pkNames, columns, hasColumnsLoaded }: EditTarget,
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
  if (!pkValues) {
    throw new Error(`primary-key column is not in the result — cannot ${verb} rows safely`)
  }
  return pkValues
}
