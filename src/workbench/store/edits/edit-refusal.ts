// Why the rows in front cannot be edited, in the words the user reads. Unlocking them would not help.

import { engineCaps } from '../../../shared/engines/engine-caps'
import type { Session } from '../session/session'
import { findTable } from '../tables/table-key'
import type { WorkbenchTab } from '../session/workbench-tab'
import { COLUMNS_NOT_READ } from './edit-target'

type Connection = Pick<Session, 'activeConfig'>
type OpenTable = Pick<WorkbenchTab, 'kind' | 'tableSchema' | 'tableName'>

/** An UPDATE in the editor would be refused too. */
const FILES_NEVER_CHANGE =
  'Data files are never changed. Change the values in a query, and export its result.'

const VIEWS_NEVER_CHANGE = 'The rows of a view cannot be edited here.'

/** The reason that holds for all tables of the open connection, if there is one. */
export function connectionEditRefusal({ activeConfig }: Connection): string | undefined {
  const { engine, database = '' } = activeConfig ?? {}
  if (engine === 'duckdb' && !/^(:memory:)?$/.test(database)) return FILES_NEVER_CHANGE
  if (!engineCaps(activeConfig?.engine).rowEdits) {
    return 'Rows are read-only for this engine — write SQL in the editor instead'
  }
  return activeConfig?.readOnly ? 'Read-only connection — writes are disabled' : undefined
}

export function editRefusal(
  session: Connection & Pick<Session, 'schema' | 'columnSchemas'>,
  { kind, tableSchema = '', tableName = '' }: OpenTable,
): string {
  const { schema, columnSchemas } = session
  if (kind !== 'table') {
    return 'The rows of a query cannot be edited. Open their table to change them.'
  }
  const { kind: tableKind } = findTable(schema, tableSchema, tableName) ?? {}
  const { engine, duckdb } = session.activeConfig ?? {}
  if (engine === 'duckdb' && duckdb?.files?.length && tableKind === 'view') {
    return FILES_NEVER_CHANGE
  }
  const isView = tableKind === 'view' || tableKind === 'matview'
  if (engine === 'clickhouse' && isView) return VIEWS_NEVER_CHANGE
  if (engine === 'clickhouse' && tableKind === 'table' && !session.activeConfig?.readOnly) {
    // It refuses the UPDATE of other engines for most tables, and doesn't name the way that works.
    return 'ClickHouse has no quick way to change single rows. Write ALTER TABLE … UPDATE … WHERE … in the SQL editor.'
  }
  const refusal = connectionEditRefusal(session)
  if (refusal) return refusal
  if (!columnSchemas.has(tableSchema)) return COLUMNS_NOT_READ
  return isView
    ? VIEWS_NEVER_CHANGE
    : 'This table has no primary key, so rows cannot be edited safely.'
}
