// A way to look at a table that the assistant proposes: columns, order and filters at once. The user can
// go back to what was there before.

import { shownColumns } from './table-key'
import { reloadTableTab } from './load-table-tab'
import { patchTabById } from '../tabs/patch-tab'
import type { SessionGet, SessionSet } from '../session/session'
import { freshId, type WorkbenchTab } from '../session/workbench-tab'
import type { TableView, TableViewSnapshot } from '../session/agent-card'

export async function applyTableView(
  set: SessionSet,
  get: SessionGet,
  tabId: string,
  { columns, sort, filters, limit }: TableView,
): Promise<TableViewSnapshot> {
  const tab = openTableTab(get, tabId)
  if (!tab) throw new Error('The table tab is no longer open.')
  const before = snapshotOf(tab)
  const disabled = tab.filters.filter(({ enabled }) => enabled === false)
  patchTabById(set, tabId, {
    page: 0,
    ...NO_SELECTION,
    ...(columns && hiddenBeside(get, tab, columns)),
    ...(sort && { tableSort: sort }),
    ...(filters && {
      filters: [
        ...filters.map((filter) => ({ ...filter, id: `ai-view-${freshId()}` })),
        ...disabled,
      ],
    }),
    ...(limit && { pageSize: limit }),
  })
  await reloadTableTab(set, get, tabId)
  return before
}

export async function restoreTableView(
  set: SessionSet,
  get: SessionGet,
  tabId: string,
  snapshot: TableViewSnapshot,
): Promise<void> {
  if (!openTableTab(get, tabId)) return
  patchTabById(set, tabId, { ...snapshot, ...NO_SELECTION })
  await reloadTableTab(set, get, tabId)
}

const NO_SELECTION = { selectedCell: null, selectedRows: new Set<number>() }

function openTableTab(get: SessionGet, tabId: string): WorkbenchTab | undefined {
  return get().tabs.find(({ id, kind }) => id === tabId && kind === 'table')
}

function snapshotOf(tab: WorkbenchTab): TableViewSnapshot {
  const { hiddenColumns, agentHiddenColumns = new Set(), tableSort, filters, pageSize, page } = tab
  return { hiddenColumns, agentHiddenColumns, tableSort, filters, pageSize, page }
}

/** Hides all other columns, and keeps apart which of them the user had hidden. */
function hiddenBeside(get: SessionGet, tab: WorkbenchTab, shown: readonly string[]) {
  const { tableSchema = '', tableName = '', hiddenColumns, agentHiddenColumns } = tab
  const hidden = shownColumns(get().schema, tableSchema, tableName)
    .map(({ name }) => name)
    .filter((name) => !shown.includes(name))
  const isUsersChoice = (name: string) => hiddenColumns.has(name) && !agentHiddenColumns?.has(name)
  return {
    hiddenColumns: new Set(hidden),
    agentHiddenColumns: new Set(hidden.filter((name) => !isUsersChoice(name))),
  }
}
