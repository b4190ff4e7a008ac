// What the user is looking at, in words for the model, so that "only the open ones" means something to it.

import { markSecretsForModel } from '../../../shared/redaction/secret-to-fill-in'
import type { Session } from '../session/session'
import { needsValue } from '../tables/filter-operators'
import { tableColumns } from '../tables/table-key'
import { activeTab } from '../tabs/patch-tab'
import type { TableFilter, WorkbenchTab } from '../session/workbench-tab'
import { clipped } from './clipped'
import { HIDDEN_FILTER_VALUE } from './views/hidden-filter-values'

/**
 * The first two caps shorten a part and say so in the text. The last one cuts the finished
 * description without a mark, for example when there are very many filters.
 */
const MAX_COLUMNS = 40
const MAX_SQL_CHARS = 2_000
const MAX_CONTEXT_CHARS = 7_000

type ShownTab = Pick<Session, 'tabs' | 'activeTabId' | 'schema'>

/** Returns undefined for tabs without a context. `rowData` allows the values of filters to be sent. */
export function tabContext(
  session: ShownTab,
  { rowData }: { readonly rowData: boolean },
): string | undefined {
  const tab = activeTab(session)
  // This test must come first: below, every tab that is not an SQL editor is described as a table.
  if (!tab || !hasTabContext(tab)) return undefined
  const text =
    tab.kind === 'sql' ? editorContext(session, tab) : tableContext(session, tab, rowData)
  return text.slice(0, MAX_CONTEXT_CHARS)
}

/**
 * A table tab needs both its schema and its name, or the description would name no real table.
 */
export function hasTabContext({ kind, tableSchema, tableName }: WorkbenchTab): boolean {
  return kind === 'sql' || (kind === 'table' && Boolean(tableSchema && tableName))
}

/**
 * An editor with nothing but white space is still mentioned, so the model learns that it is open
 * and empty.
 */
function editorContext({ schema }: ShownTab, { sql }: WorkbenchTab): string {
  const text = sql.trim()
  if (!text) return 'Current tab: SQL editor'
  const shown = markSecretsForModel(clipped(text, MAX_SQL_CHARS), schema?.columns)
  return `Current tab: SQL editor\n${shown}`
}

function tableContext({ schema }: ShownTab, tab: WorkbenchTab, rowData: boolean): string {
  const { tableSchema = '', tableName = '', hiddenColumns, tableSort, filters, pageSize } = tab
  // Hidden columns go before anything is counted, so both the list and the number after it concern
  // visible columns only.
  const shown = tableColumns(schema, tableSchema, tableName)
    .map(({ name }) => name)
    .filter((name) => !hiddenColumns.has(name))
  // With 45 visible columns this gives " +5 more"; with 40 or fewer it is empty.
  const more = shown.length > MAX_COLUMNS ? ` +${shown.length - MAX_COLUMNS} more` : ''
  const columns = shown.slice(0, MAX_COLUMNS).join(', ') + more
  const sort = tableSort.map(({ column, direction }) => `${column} ${direction}`).join(', ')
  const filtered = filters.map((filter) => describeFilter(filter, rowData)).join('; ')
  return (
    `Current tab: table ${tableSchema}.${tableName}; columns shown: ${columns || 'all'}; ` +
    `sort: ${sort || 'none'}; filters: ${filtered || 'none'}; page size: ${pageSize}`
  )
}

/**
 * The model learns the column and the operator either way; without permission only the value is
 * replaced. A filter without an enabled field counts as on, since just an explicit false adds
 * "(off)".
 */
function describeFilter({ column, op, value, enabled }: TableFilter, showsValue: boolean): string {
  const compared = needsValue(op) ? ` ${showsValue ? value : HIDDEN_FILTER_VALUE}` : ''
  return `${column} ${op}${compared}${enabled === false ? ' (off)' : ''}`
}
