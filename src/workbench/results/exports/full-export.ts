// How is a result read again in full? The page holds only the first rows of a large result and one page of
// a table, so an export of everything goes back to the database.

import { dialectFor, type SqlDialect } from '../../../shared/engines/sql-dialect'
import type { QueryResult } from '../../../shared/results/query-result'
import { hasSideEffectCall } from '../../../shared/sql/function-calls'
import { looksLikeWriteSql } from '../../../shared/sql/looks-like-write-sql'
import { isSingleSqlStatement } from '../../../shared/sql/split-statements'
import type { Session } from '../../store/session/session'
import type { WorkbenchTab } from '../../store/session/workbench-tab'
import { binaryColumns } from '../../store/tables/binary-columns'
import { filterExceptions } from '../../store/tables/filter-exceptions'
import {
  isPartlyReadable,
  operatorSchemas,
  shownColumns,
  tablePkNames,
} from '../../store/tables/table-key'
import { buildDataSql, type PageQuery } from '../../store/tables/table-page-sql'
import { inlineVariables } from '../../store/variables/bind-variables'

export interface FullExportSource {
  readonly sql: string // one statement that only reads
  readonly params?: unknown[]
  readonly isOfTable?: boolean
  readonly label: string
  readonly targetTable?: string | undefined
}

type ShownTable = Pick<
  PageQuery,
  | 'dialect'
  | 'schema'
  | 'table'
  | 'binaryColumns'
  | 'filterExceptions'
  | 'operatorSchemas'
  | 'allColumns'
  | 'isPartlyReadable'
  | 'hiddenColumns'
  | 'sort'
  | 'filters'
  | 'primaryKey'
>

/** Returns the query for all rows of a result. Undefined for a SQL result that is complete or cannot be read again. */
export function fullExportOf(
  session: Pick<Session, 'schema' | 'activeConfig'>,
  tab: WorkbenchTab,
  result: QueryResult,
): FullExportSource | undefined {
  return tableTabExport(session, tab) ?? queryFullExport(result, session.activeConfig?.engine)
}

/** Returns the query for all rows of a table; undefined for a tab that shows no table. */
export function tableTabExport(
  { schema, activeConfig }: Pick<Session, 'schema' | 'activeConfig'>,
  { kind, tableSchema = '', tableName, ...tab }: WorkbenchTab,
): FullExportSource | undefined {
  const engine = activeConfig?.engine
  if (kind !== 'table' || !tableName) return undefined
  const columns = shownColumns(schema, tableSchema, tableName).map(({ name }) => name)
  return tableFullExport({
    dialect: dialectFor(engine),
    schema: tableSchema,
    table: tableName,
    binaryColumns: binaryColumns(schema, engine, { schema: tableSchema, table: tableName }),
    filterExceptions: filterExceptions(schema, engine, { schema: tableSchema, table: tableName }),
    operatorSchemas: operatorSchemas(schema, { schema: tableSchema, table: tableName }),
    allColumns: columns,
    isPartlyReadable: isPartlyReadable(schema, tableSchema, tableName),
    hiddenColumns: tab.hiddenColumns,
    sort: tab.tableSort,
    filters: tab.filters,
    primaryKey: tablePkNames(schema, tableSchema, tableName),
  })
}

export function queryFullExport(
  { truncated, sql = '', boundSql = sql, secretValues = {} }: QueryResult,
  engine?: string,
): FullExportSource | undefined {
  const statement = inlineVariables(boundSql, secretValues, engine).trim()
  if (!truncated || !isSingleSqlStatement(statement, engine)) return undefined
  const writes = looksLikeWriteSql(statement, engine) || hasSideEffectCall(statement, engine)
  return writes ? undefined : { sql: statement, label: 'Full result' }
}

export function tableFullExport(table: ShownTable): FullExportSource {
  return {
    isOfTable: true,
    ...buildDataSql({ ...table, page: 0, pageSize: 1, unpaged: true }),
    label: table.filters.length > 0 ? 'All matching' : 'Whole table',
    targetTable: exportTargetTable(table.schema, table.table, table.dialect),
  }
}

/** Returns the table's name for INSERT statements; undefined for rows that come from no table. */
export function exportTargetTable(
  schema: string | undefined,
  table: string | undefined,
  dialect: SqlDialect = dialectFor('postgres'),
): string | undefined {
  return schema && table ? dialect.qualify(schema, table) : undefined
}
