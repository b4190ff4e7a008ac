// What becomes of the tabs when the connection changes: results go, runs in flight are settled, and a
// warning that a write may have been applied, or was not, stays until the tab runs again.

import { looksLikeWriteSql } from '../../../shared/sql/looks-like-write-sql'
import { showHeldProgress } from './held-progress'
import { IDLE_LIFECYCLE, isBusyPhase, reduceLifecycle } from '../session/query-lifecycle'
import type { SessionSet } from '../session/session'
import type { TabPatch, WorkbenchTab } from '../session/workbench-tab'
import { endsTransaction } from './write-target'

export function clearTabResults(set: SessionSet, extra: TabPatch = {}): void {
  showHeldProgress()
  const now = Date.now()
  set(({ tabs }) => ({ tabs: tabs.map((tab) => clearedTab(tab, extra, now)) }))
}

/** Ends the runs in flight. What the tabs show stays. */
export function settleRuns(set: SessionSet): void {
  showHeldProgress()
  const now = Date.now()
  set(({ tabs }) => ({ tabs: tabs.map((tab) => ({ ...tab, ...settleOnReset(tab, now) })) }))
}

function clearedTab(tab: WorkbenchTab, extra: TabPatch, now: number): WorkbenchTab {
  const emptied: TabPatch = {
    queryResult: null,
    queryResults: [],
    activeResultIndex: 0,
    queryNotices: [],
    page: 0,
    sortColumn: null,
    selectedCell: null,
    selectedRows: new Set(),
  }
  const settled = settleOnReset(tab, now)
  if (!settled) {
    const idle = { queryError: null, queryErrorCode: undefined, queryLifecycle: IDLE_LIFECYCLE }
    return { ...tab, ...emptied, ...idle, ...extra } as WorkbenchTab
  }
  const { queryRunState, queryRunningRange, queryLifecycle, queryError } = tab
  const run = { queryRunState, queryRunningRange, queryLifecycle, queryError }
  return { ...tab, ...emptied, ...extra, ...run, ...settled } as WorkbenchTab
}

/** The patch that ends a tab's run. Undefined when none is under way; empty when the tab's warning must stay. */
export function settleOnReset(tab: WorkbenchTab, now: number): TabPatch | undefined {
  const { queryLifecycle: lifecycle, queryRunningSql: sql } = tab
  const isLostWrite = lifecycle.phase === 'disconnected' && looksLikeWriteSql(lifecycle.sql ?? '')
  if (lifecycle.phase === 'unknown' || isLostWrite) return {}
  if (!isBusyPhase(lifecycle.phase)) return undefined

  const wasQueued = lifecycle.phase === 'queued'
  const sent = wasQueued ? undefined : sql || undefined
  const settled = reduceLifecycle(lifecycle, {
    type: 'fail',
    now,
    message: wasQueued
      ? 'connection lost: the connection changed before this query started'
      : 'connection lost: the connection changed while the query was running',
    loss: 'dropped',
    isWrite: sent !== undefined && looksLikeWriteSql(sent),
    commitLike: sent !== undefined && endsTransaction(sent),
    ...(sql && { sql }),
  })
  const message = wasQueued
    ? 'The connection changed before this query started, so it did not run.'
    : (settled.message ?? null)
  return {
    queryLifecycle: wasQueued && message ? { ...settled, message } : settled,
    queryError: message,
    queryErrorSql: sql || null,
    queryRunState: 'idle',
    queryRunningRange: null,
  }
}
