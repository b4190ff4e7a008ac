// Runs the search of a tab, page by page. Everything it needs is in the stores, so it goes on while another
// tab is looked at.

import { ipc } from '../../base/ipc'
import { DEFAULT_BODY } from '../../store/opensearch/default-search-body'
import { newOsId } from '../../store/opensearch/new-os-id'
import type { OsSearchTabState, PageCursor } from '../../store/opensearch/os-tab-state'
import { searchTab, useOsStore } from '../../store/opensearch/use-os-store'
import type { WorkbenchTab } from '../../store/tabs/workbench-tab'
import { runFailure } from '../run-failure'
import { countFieldsOf } from './field-stats'
import { bodySize, newHits, pageBody } from './search-pages'
import { discoverBody, queryEntry, tabOf } from './search-tab'

/**
 * Runs a search, unless one of the tab is under way. The first page searches for what the user has written by now,
 * unless another body is given.
 */
export async function runSearch(
  tabId: string,
  page = 0,
  cursor: PageCursor = {},
  body?: string,
): Promise<void> {
  const tab = tabOf(tabId)
  const { patchSearch, addHistory } = useOsStore.getState()
  const state = searchTab(tabId)
  if (!tab?.osIndex || state.running) return
  const isFirst = page === 0
  const baseBody = isFirst ? (body ?? firstBody(tab, state)) : state.baseBody
  if (baseBody === null) return
  const pageSize = isFirst ? (bodySize(baseBody) ?? state.size) : state.pageSize

  const requestId = newOsId('search')
  const ran = queryEntry(tab, state.view)
  const isCurrent = () => searchTab(tabId).requestId === requestId
  const ended = { running: false, requestId: null }
  const searchedAt = isFirst ? Date.now() : state.searchedAt
  patchSearch(tabId, { running: true, requestId, error: null, selected: null, notice: null })
  try {
    const result = await ipc.os.search({
      index: tab.osIndex,
      body: isFirst ? baseBody : pageBody(baseBody, cursor, pageSize),
      size: pageSize,
      timeoutMs: state.timeoutMs,
      requestId,
    })
    if (!isCurrent()) return
    const { cursors, mode, statsKey } = searchTab(tabId)
    const isOther = isFirst && baseBody !== statsKey
    patchSearch(tabId, {
      ...ended,
      result: { ...result, hits: newHits(result.hits, cursor, pageSize) },
      baseBody,
      searchedAt,
      page,
      pageSize,
      cursors: isFirst ? [{}] : [...cursors.slice(0, page), cursor],
      mode: mode === 'aggs' && !result.aggregations ? 'data' : mode,
      ...(isOther && { statsKey: baseBody, fieldStats: new Map() }),
    })
    if (isFirst) addHistory({ ...ran, ok: true })
    if (isOther) void countFieldsOf(tabId)
  } catch (error) {
    if (!isCurrent()) return
    patchSearch(tabId, { ...ended, error: runFailure(error), ...(isFirst && { result: null }) })
    if (isFirst) addHistory({ ...ran, ok: false })
  }
}

/** Searches again for the page that is shown. The first one is built anew from what the user has written by now. */
export function rerunPage(tabId: string): Promise<void> {
  const { page, cursors } = searchTab(tabId)
  return runSearch(tabId, page, cursors[page])
}

export function cancelSearch(tabId: string): void {
  const { requestId } = searchTab(tabId)
  if (requestId) ipc.os.cancel(requestId).catch(() => {}) // the search itself reports how it ended
}

function firstBody(tab: WorkbenchTab, state: OsSearchTabState): string {
  if (state.view === 'dsl') return tab.osBody ?? DEFAULT_BODY
  return JSON.stringify(discoverBody(tab, state))
}
