// The queries that the user saved under a name, kept in the settings for each connection, newest first.

import type { SavedQuery } from '../../../shared/settings/saved-query'
import { loadTableTab } from '../tables/load-table-tab'
import { activeTab, patchTabById } from '../tabs/patch-tab'
import { patchSavedQuery, replaceSavedQuery, savedQueryFromTab } from '../tabs/saved-query'
import type { SessionGet, SliceOf } from '../session/session'
import { useWorkbench } from '../use-workbench'
import {
  createEmptyTab,
  createTableTab,
  freshId,
  type WorkbenchTab,
} from '../session/workbench-tab'
import type { SavedQueriesSlice } from '../session/saved-queries'

/**
 * The lists live in the settings under the connection's id, not in this slice's own state, so
 * every write goes through `changeSettings`. A tab refers to its query only by `savedQueryId`, and
 * opening a query copies its content into a new tab.
 */
export const createSavedQueriesSlice: SliceOf<SavedQueriesSlice> = (set, get) => {
  function savedQueries(): readonly SavedQuery[] {
    const { activeConfig, settings } = get()
    // An empty list stands for both no open connection and a connection under which nothing was
    // saved yet.
    return (activeConfig && settings.savedQueries[activeConfig.id]) ?? []
  }

  async function changeActive(change: ListChange): Promise<void> {
    const { activeConfig } = get()
    if (activeConfig) await changeList(get, activeConfig.id, change)
  }

  // The query and `cleanSql` come from the same snapshot of the tab, so text typed while the
  // settings are being written differs from `cleanSql`.
  async function saveTab(tab: WorkbenchTab, query: SavedQuery): Promise<void> {
    patchTabById(set, tab.id, { savedQueryId: query.id, cleanSql: tab.sql })
    await changeActive((queries) => replaceSavedQuery(queries, query))
  }

  function show(tab: WorkbenchTab): void {
    set(({ tabs }) => ({ tabs: [...tabs, tab], activeTabId: tab.id, canvasMode: 'database' }))
  }

  return {
    async saveCurrentTab(typedName) {
      const tab = activeTab(get())
      const name = typedName.trim()
      // Checked after trimming, so a name of blanks saves nothing.
      if (!tab || !get().activeConfig || !name) return
      await saveTab(tab, savedQueryFromTab(tab, { id: freshId(), name }, Date.now()))
    },

    async updateSavedQueryFromTab(id) {
      const tab = activeTab(get())
      const replaced = savedQueries().find((query) => query.id === id)
      if (tab && replaced) {
        // `replaced` is passed twice: first for the id and name to keep, then as the earlier
        // version of the query.
        await saveTab(tab, savedQueryFromTab(tab, replaced, Date.now(), replaced))
      }
    },

    updateSavedQuery: (id, patch) =>
      changeActive((queries) => patchSavedQuery(queries, id, patch, Date.now())),

    saveSqlAsQuery: (name, sql) => addSqlQuery(get, name, sql),

    // `filter` returns a new array even when it removes nothing, and `changeList` would store
    // that. Handing back the same list for an unknown id avoids the write.
    deleteSavedQuery: (id) =>
      changeActive((queries) =>
        queries.some((query) => query.id === id)
          ? queries.filter((query) => query.id !== id)
          : queries,
      ),

    openSavedQuery(id) {
      const query = savedQueries().find((candidate) => candidate.id === id)
      if (!query) return
      if (query.kind === 'sql') {
        const { name, sql, pageSize, variables } = query
        // `sql` and `cleanSql` start equal, so the tab opens as unchanged. No tab that already
        // shows this query is looked for; each call adds another.
        show({
          ...createEmptyTab(pageSize, name),
          sql,
          cleanSql: sql,
          savedQueryId: id,
          ...(variables && { queryVars: variables }),
        })
        useWorkbench.getState().showEditor()
        return
      }
      const { tableSchema, tableName, filters, sort, hidden, sticky, pageSize } = query
      // Not awaited: the tab opens without waiting for the columns of its schema.
      void get().ensureSchemaColumns(tableSchema)
      const tab: WorkbenchTab = {
        ...createTableTab(pageSize, tableSchema, tableName),
        filters,
        tableSort: sort,
        hiddenColumns: new Set(hidden),
        stickyColumns: new Set(sticky),
        savedQueryId: id,
      }
      // The tab must be in the store before `loadTableTab`, which is given only its id.
      show(tab)
      set({ activeTable: { schema: tableSchema, name: tableName } })
      loadTableTab(set, get, tab.id)
    },
  }
}

/** Saves SQL that is in no tab, for the open connection unless another is named. Returns whether it was saved. */
export async function addSqlQuery(
  get: SessionGet,
  typedName: string,
  sql: string,
  connectionId?: string,
): Promise<boolean> {
  // With `||`, an empty connection id also falls back to the open connection.
  const owner = connectionId || get().activeConfig?.id
  const name = typedName.trim()
  if (!owner || !name || !sql.trim()) return false
  const now = Date.now()
  const pageSize = get().settings.defaultPageSize
  const query = { id: freshId(), name, sql, pageSize, createdAt: now, updatedAt: now }
  // Put in front, which keeps the list newest first.
  return changeList(get, owner, (queries) => [{ kind: 'sql', ...query }, ...queries])
}

/** Removes the queries of a deleted connection, which no list would show any more. */
export async function forgetSavedQueries(get: SessionGet, connectionId: string): Promise<void> {
  await get().changeSettings(({ savedQueries }) => {
    // Splits off the entry of this connection. If it had none, the empty patch leaves the settings
    // as they are.
    const { [connectionId]: forgotten, ...others } = savedQueries
    return forgotten ? { savedQueries: others } : {}
  })
}

/** Returns the same list when there is nothing to store. */
type ListChange = (queries: readonly SavedQuery[]) => readonly SavedQuery[]

/**
 * The change is applied to the list that `changeSettings` hands over, not to one read earlier by
 * the caller.
 */
async function changeList(
  get: SessionGet,
  connectionId: string,
  change: ListChange,
): Promise<boolean> {
  const failure = await get().changeSettings(({ savedQueries }) => {
    const before = savedQueries[connectionId] ?? []
    const after = change(before)
    // Compared by identity, not by content: a change that has nothing to store must return the
    // very list it was given.
    if (after === before) return {}
    return { savedQueries: { ...savedQueries, [connectionId]: [...after] } }
  })
  return failure === null
}
