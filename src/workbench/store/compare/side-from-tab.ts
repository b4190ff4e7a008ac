// The rows of a tab's result as one side of a comparison, and what is known of the table that they come from.

import type { QueryResult } from '../../../shared/results/query-result'
import type { Session } from '../session/session'
import { schemaOfTable } from '../tables/schema-of-sql'
import { tablePkNames } from '../tables/table-key'
import type { WorkbenchTab } from '../session/workbench-tab'
import type { CompareSource } from './compare-records'
import { EMPTY_SIDE, type CompareSide } from './compare-session'

/** Returns a text that says why when the tab has nothing to compare. */
export function sideFromTab(session: Session, tab: WorkbenchTab): CompareSide | string {
  const { queryResult: result, queryLifecycle: lifecycle } = tab
  if (!result || result.columns.length === 0) {
    return 'That tab has no rows to compare. Run a query first.'
  }
  const sql = statementOf(tab) || tab.sql
  const connectionId = session.activeConfig?.id ?? null
  return {
    ...EMPTY_SIDE,
    status: 'ready',
    origin: 'tab',
    connectionId,
    sql,
    secretValues: result.secretValues,
    tabTitle: tab.title,
    connectionName: connectionNameOf(session, connectionId),
    capturedAt: lifecycle.phase === 'succeeded' ? lifecycle.since : Date.now(),
    source: sourceOf(result),
    rowCount: result.rows.length,
    truncated: result.truncated === true,
    primaryKeys: primaryKeysFor(session, sql, connectionId),
  }
}

/** The SQL of the tab as it ran, with the values of its variables, except secrets. Empty when nothing ran. */
export function statementOf({ queryResult, queryErrorSql }: WorkbenchTab): string {
  return (queryResult?.boundSql ?? queryResult?.sql ?? queryErrorSql ?? '').trim()
}

export function sourceOf({ columns, rows }: QueryResult): CompareSource {
  return {
    columns: columns.map(({ name }) => name),
    types: columns.map(({ dataTypeName }) => dataTypeName),
    rows,
  }
}

export function connectionNameOf(
  { activeConfig, savedConnections }: Session,
  connectionId: string | null,
  formerName = 'Unknown connection',
): string {
  if (connectionId === null || connectionId === activeConfig?.id) {
    return activeConfig?.name ?? 'Active connection'
  }
  return savedConnections.find(({ id }) => id === connectionId)?.name ?? formerName
}

/**
 * The key of the table that the SQL reads, if it reads one table of the open connection. Others have no schema here.
 */
export function primaryKeysFor(
  session: Session,
  sql: string,
  connectionId: string | null,
): string[][] {
  const { activeConfig, schema } = session
  const isOpen = connectionId === null || connectionId === activeConfig?.id
  const table = isOpen && schema ? singleTableOf(sql) : undefined
  if (!table) return []
  const place = schemaOfTable(session, { schema: table.schema, table: table.name })
  const key = tablePkNames(schema, place, table.name)
  return key.length > 0 ? [[...key]] : []
}

const NAME = String.raw`(?:"(?:[^"]|"")+"|[\w$]+)`
const FROM_TABLE = new RegExp(
  String.raw`\bfrom\s+(${NAME})(?:\s*\.\s*(${NAME}))?(?:\s+(?:as\s+)?(?!(?:where|order|group|limit|offset|having|fetch|window)\b)\w+)?\s*` +
    String.raw`(?:\b(?:where|order|group|limit|offset|having|fetch|window)\b|;|\)|$)`,
  'i',
)

/** The one table that a simple statement reads. */
export function singleTableOf(sql: string): { schema?: string; name: string } | undefined {
  const text = sql.replace(/--[^\n]*|\/\*[^]*?(?:\*\/|$)/g, ' ')
  if (/\b(?:join|union|with)\b|,\s*(?:\(\s*)?select\b/i.test(text)) return undefined
  if (text.match(/\bfrom\b/gi)?.length !== 1) return undefined
  const [, first, second] = FROM_TABLE.exec(text) ?? []
  if (first === undefined) return undefined
  return second === undefined
    ? { name: unquoted(first) }
    : { schema: unquoted(first), name: unquoted(second) }
}

function unquoted(name: string): string {
  return name.startsWith('"') ? name.slice(1, -1).replaceAll('""', '"') : name
}
