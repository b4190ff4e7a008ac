// Runs the search of a tab, page by page. Everything it needs is in the stores, so it goes on while another
// tab is looked at.

import { ipc } from '../../base/ipc'
import { DEFAULT_BODY } from '../../store/session/default-search-body'
import { newOsId } from '../../store/opensearch/new-os-id'
import type { OsSearchTabState, PageCursor } from '../../store/opensearch/os-tab-state'
import { searchTab, useOsStore } from '../../store/opensearch/use-os-store'
import type { WorkbenchTab } from '../../store/session/workbench-tab'
import { runFailure } from '../run-failure'
import { countFieldsOf } from './field-stats'
import { bodySize, newHits, pageBody } from './search-pages'
import { discoverBody, queryEntry, tabOf } from './search-tab'

/**
 * Runs a search, in place of the one that is under way. The first page searches for what the user has written by now,
 * unless the body of an earlier search is given.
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
  if (!tab?.osIndex) return
  const isFirst = page === 0
  const isNew = isFirst && body === undefined
  const baseBody = isFirst ? (body ?? firstBody(tab, state)) : state.baseBody
  if (baseBody === null) return
  const asked = `${page} ${baseBody}`
  if (state.running && state.asked === asked) return // an impatient second Enter
  cancelSearch(tabId)
  const pageSize = isFirst ? (bodySize(baseBody) ?? state.size) : state.pageSize

  const requestId = newOsId('search')
  const ran = queryEntry(tab, state.view)
  const isCurrent = () => searchTab(tabId).requestId === requestId
  const ended = { running: false, requestId: null }
  const searchedAt = isFirst ? Date.now() : state.searchedAt
  patchSearch(tabId, {
    running: true,
    requestId,
    asked,
    error: null,
    notice: null,
    ...(isNew && { ran: baseBody }),
  })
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
    if (isNew) addHistory({ ...ran, ok: true })
    if (isOther) void countFieldsOf(tabId)
  } catch (error) {
    if (!isCurrent()) return
    patchSearch(tabId, { ...ended, error: runFailure(error), ...(isFirst && { result: null }) })
    if (isNew) addHistory({ ...ran, ok: false })
  }
}

/**
 * Repeats the search whose hits are shown, after a document has changed. What the user has typed since may be half a
 * query, and a search that is under way is what the user wants to see.
 */
export async function repeatSearch(tabId: string, page = searchTab(tabId).page): Promise<void> {
  const { running, cursors, baseBody } = searchTab(tabId)
  if (!running) await runSearch(tabId, page, cursors[page], baseBody ?? undefined)
}

/** Whether the text was changed since it was searched for, so that the outcome belongs to another one. */
export function isOfEarlierSearch(tab: WorkbenchTab | undefined, state: OsSearchTabState): boolean {
  if (!tab || state.running || state.ran === null) return false
  return withoutBlanks(state.ran) !== withoutBlanks(firstBody(tab, state))
}

export function cancelSearch(tabId: string): void {
  const { requestId } = searchTab(tabId)
  if (requestId) ipc.os.cancel(requestId).catch(() => {}) // the search itself reports how it ended
}

/** Removes the blanks between the members of a JSON text: the body for the editor is laid out. */
function withoutBlanks(json: string): string {
  return json.replace(/("(?:[^"\\]|\\.)*")|\s+/g, '$1')
}

function firstBody(tab: WorkbenchTab, state: OsSearchTabState): string {
  if (state.view === 'dsl') return tab.osBody ?? DEFAULT_BODY
  return JSON.stringify(discoverBody(tab, state))
}
