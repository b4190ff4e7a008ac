// A tab as it is saved under a name, and the changes to a list of such records.

import type { SavedQuery } from '../../../shared/settings/saved-query'
import { SavedVariableValue } from '../../../shared/settings/variable-values'
import { listVariables } from '../variables/find-variables'
import { pruneVariableValues } from '../variables/variable-value'
import type { WorkbenchTab } from '../session/workbench-tab'

export interface SavedQueryPatch {
  readonly name?: string
  readonly folder?: string | null
  readonly favorite?: boolean
}

type Identity = Pick<SavedQuery, 'id' | 'name'>

/** `replaced` is the record that the tab is saved over. */
export function savedQueryFromTab(
  tab: WorkbenchTab,
  { id, name }: Identity,
  now: number,
  replaced?: SavedQuery,
): SavedQuery {
  const common = {
    id,
    name,
    ...(replaced?.folder && { folder: replaced.folder }),
    ...(replaced?.favorite && { favorite: true }),
    createdAt: replaced?.createdAt ?? now,
    updatedAt: now,
    pageSize: tab.pageSize,
  }
  if (tab.kind !== 'table' || !tab.tableSchema || !tab.tableName) {
    const variables = storableVariables(tab)
    const hasVariables = Object.keys(variables).length > 0
    return { kind: 'sql', ...common, sql: tab.sql, ...(hasVariables && { variables }) }
  }
  return {
    kind: 'table',
    ...common,
    tableSchema: tab.tableSchema,
    tableName: tab.tableName,
    filters: [...tab.filters],
    sort: [...tab.tableSort],
    hidden: [...tab.hiddenColumns],
    sticky: [...tab.stickyColumns],
  }
}

/** Returns the same list when nothing changed. */
export function patchSavedQuery(
  queries: readonly SavedQuery[],
  id: string,
  patch: SavedQueryPatch,
  now: number,
): readonly SavedQuery[] {
  const query = queries.find((candidate) => candidate.id === id)
  if (!query) return queries
  const { folder: oldFolder, favorite: oldFavorite = false, ...rest } = query
  const name = patch.name?.trim() || query.name
  const folder = (patch.folder === undefined ? oldFolder : patch.folder?.trim()) || undefined
  const favorite = patch.favorite ?? oldFavorite
  if (name === query.name && folder === oldFolder && favorite === oldFavorite) return queries
  const changed = {
    ...rest,
    name,
    ...(folder && { folder }),
    ...(favorite && { favorite }),
    updatedAt: now,
  }
  return replaceSavedQuery(queries, changed)
}

/** A record that is not in the list yet comes first. */
export function replaceSavedQuery(
  queries: readonly SavedQuery[],
  query: SavedQuery,
): readonly SavedQuery[] {
  const index = queries.findIndex(({ id }) => id === query.id)
  return index < 0 ? [query, ...queries] : queries.with(index, query)
}

export function savedQueryFolders(queries: readonly SavedQuery[]): string[] {
  const folders = new Set(queries.flatMap(({ folder }) => folder ?? []))
  return [...folders].sort((a, b) => a.localeCompare(b))
}

/** A value that is too long for the settings would keep all saved queries from being stored. */
function storableVariables({ sql, queryVars = {} }: WorkbenchTab) {
  const used = Object.entries(pruneVariableValues(queryVars, listVariables(sql)))
  return Object.fromEntries(used.filter(([, value]) => SavedVariableValue.safeParse(value).success))
}
