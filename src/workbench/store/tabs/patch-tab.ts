// Changes a tab. Many callers know only whether it is running, so a patch of the coarse `queryRunState`
// also moves its lifecycle.

import {
  IDLE_LIFECYCLE,
  isBusyPhase,
  reduceLifecycle,
  type QueryLifecycle,
} from '../session/query-lifecycle'
import type { SessionSet } from '../session/session'
import type { TabPatch, WorkbenchTab } from '../session/workbench-tab'

interface TabStrip {
  readonly tabs: readonly WorkbenchTab[]
  readonly activeTabId: string
}

export function activeTab({ tabs, activeTabId }: TabStrip): WorkbenchTab | undefined {
  return tabs.find((tab) => tab.id === activeTabId)
}

export function patchTabById(set: SessionSet, tabId: string, patch: TabPatch): void {
  set((session) => {
    const index = session.tabs.findIndex((tab) => tab.id === tabId)
    const tab = session.tabs[index]
    return tab ? { tabs: session.tabs.with(index, patchedTab(tab, patch)) } : {}
  })
}

export function patchedTab(tab: WorkbenchTab, patch: TabPatch): WorkbenchTab {
  // The code belongs to its error, and goes with it.
  const { queryErrorCode } = 'queryError' in patch ? patch : tab
  return { ...tab, ...withLifecycle(tab, patch), queryErrorCode } as WorkbenchTab
}

export function withLifecycle(tab: WorkbenchTab, patch: TabPatch): TabPatch {
  if ('queryLifecycle' in patch || !('queryRunState' in patch)) return patch
  const hasError = typeof patch.queryError === 'string' && patch.queryError !== ''
  const lifecycle = lifecycleFromLegacyPatch(tab.queryLifecycle, patch, hasError, Date.now())
  return lifecycle ? { ...patch, queryLifecycle: lifecycle } : patch
}

export function lifecycleFromLegacyPatch(
  previous: QueryLifecycle | undefined,
  patch: TabPatch,
  hasError: boolean,
  now: number,
): QueryLifecycle | undefined {
  const current = previous ?? IDLE_LIFECYCLE
  if (patch.queryRunState === undefined) return undefined
  if (patch.queryRunState === 'running') {
    const startedAt = patch.runStartedAt ?? now
    return { phase: 'running', since: startedAt, startedAt }
  }
  const message = patch.queryError ?? 'Failed'
  if (isBusyPhase(current.phase)) {
    return reduceLifecycle(
      current,
      hasError ? { type: 'fail', message, now } : { type: 'succeed', now },
    )
  }
  if (hasError) return { phase: 'failed', since: now, message }
  return current.phase === 'idle' ? current : IDLE_LIFECYCLE
}
