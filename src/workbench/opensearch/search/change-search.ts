// What the buttons of the search view change about the search of its tab.

import type { OsQueryEntry } from '../../store/stored/os-library'
import type { OsSearchTabState } from '../../store/opensearch/os-tab-state'
import { searchTab, useOsStore } from '../../store/opensearch/use-os-store'
import { DEFAULT_BODY } from '../../store/session/default-search-body'
import { patchTabById } from '../../store/tabs/patch-tab'
import { useSession } from '../../store/use-session'
import { sortPath, type MappingLeaf } from '../documents/mapping-leaves'
import { filterClause, withFilter } from './filter-clause'
import { runSearch } from './run-search'
import { discoverBody, leavesOf, shownFields, tabOf } from './search-tab'

/**
 * Writes the query and the view it belongs to into the session's tab. The view in the search state
 * is separate, so callers that need it changed patch it themselves.
 */
export function setQueryString(tabId: string, osQueryString: string): void {
  patchTabById(useSession.setState, tabId, { osQueryString, osView: 'discover' })
}

export function setDslBody(tabId: string, osBody: string): void {
  patchTabById(useSession.setState, tabId, { osBody, osView: 'dsl' })
}

/** Changes between the query line and the JSON body. A body that was not written yet starts as the query just shown. */
export function switchView(tabId: string, view: OsSearchTabState['view']): void {
  // Read before the view is patched, since the comparison below needs the view that is being left.
  const state = searchTab(tabId)
  const tab = tabOf(tabId)
  if (!tab) return
  // An empty body counts as the default one. A body the user has changed fails this test and is
  // kept.
  if (view === 'dsl' && state.view !== 'dsl' && (tab.osBody || DEFAULT_BODY) === DEFAULT_BODY) {
    const osBody = `${JSON.stringify(discoverBody(tab, state), null, 2)}\n`
    patchTabById(useSession.setState, tabId, { osBody })
  }
  useOsStore.getState().patchSearch(tabId, { view })
}

/**
 * Puts a stored entry into the tab and shows the view that fits its kind, but does not run it.
 */
export function takeUpQuery(tabId: string, { kind, text }: OsQueryEntry): void {
  const { patchSearch } = useOsStore.getState()
  if (kind === 'dsl') setDslBody(tabId, text)
  else setQueryString(tabId, text)
  patchSearch(tabId, { view: kind === 'dsl' ? 'dsl' : 'discover' })
}

/** Sorts by a column: ascending, then descending, then by relevance again. */
export function cycleSort(tabId: string, column: string): void {
  const { view, sort } = searchTab(tabId)
  // The stored sort holds the path from sortPath, so that is what gets compared, not the column's
  // name. Null means that the column cannot be sorted by.
  const field = sortPath(leafOf(tabId, column), column)
  if (view === 'dsl' || field === null) return
  const isSorted = sort?.field === field
  // Three clicks on one column give asc, desc and null; a click on another column starts at asc
  // again.
  const next = isSorted && sort.dir === 'desc' ? null : { field, dir: dirAfter(isSorted) }
  // Stored before the run, because runSearch is handed only the tab id.
  useOsStore.getState().patchSearch(tabId, { sort: next })
  void runSearch(tabId)
}

/**
 * Starts from the fields shown now, so the full list is stored and not just the difference. An
 * added column goes to the end.
 */
export function toggleColumn(tabId: string, path: string): void {
  const shown = shownFields(searchTab(tabId))
  const selectedCols = shown.includes(path)
    ? shown.filter((column) => column !== path)
    : [...shown, path]
  useOsStore.getState().patchSearch(tabId, { selectedCols })
}

/**
 * Adds the clause to the query already in the tab, then switches to the query line and runs it.
 * Text and view must both be in place before runSearch starts.
 */
export function addFilter(tabId: string, path: string, value: string): void {
  const clause = filterClause(leafOf(tabId, path), path, value)
  setQueryString(tabId, withFilter(tabOf(tabId)?.osQueryString ?? '', clause))
  useOsStore.getState().patchSearch(tabId, { view: 'discover' })
  void runSearch(tabId)
}

/**
 * Gives undefined for a path that the mapping does not have; sortPath and filterClause are then
 * called without a leaf.
 */
function leafOf(tabId: string, path: string): MappingLeaf | undefined {
  return leavesOf(searchTab(tabId).mapping).find((leaf) => leaf.path === path)
}

/**
 * True stands for a column already sorted upwards; cycleSort has dealt with the descending case
 * before the result matters.
 */
function dirAfter(isAscending: boolean): 'asc' | 'desc' {
  return isAscending ? 'desc' : 'asc'
}
