// A connection has one primary session, which runs one statement at a time. A run that finds it taken by
// another tab waits here and starts by itself; an explicit queue lets the user see and cancel it.

import { holdsPrimary, reduceLifecycle } from '../session/query-lifecycle'
import type { SessionStore } from '../session/session'
import type { WorkbenchTab } from '../session/workbench-tab'

interface TurnWaiter {
  readonly generation: number
  release(mayRun: boolean): void
}

export interface PrimaryLane {
  isTakenBeside(tabId: string): boolean
  /** Resolves to false when the queued run was cancelled, replaced or closed meanwhile. */
  waitForTurn(tab: Pick<WorkbenchTab, 'id' | 'queryGeneration'>): Promise<boolean>
}

export function createPrimaryLane(store: SessionStore): PrimaryLane {
  const waiters = new Map<string, TurnWaiter>() // by tab id

  function passOn(): void {
    if (waiters.size === 0) return
    const promoted = promoteQueuedTabs(store.getState().tabs, Date.now())
    if (promoted) store.setState({ tabs: promoted })
    const { tabs } = store.getState()
    for (const [tabId, { generation, release }] of waiters) {
      const tab = tabs.find(({ id }) => id === tabId)
      const phase = tab?.queryGeneration === generation ? tab.queryLifecycle.phase : undefined
      if (phase === 'queued') continue
      waiters.delete(tabId)
      release(phase === 'running')
    }
  }

  store.subscribe((session, previous) => {
    if (session.tabs !== previous.tabs) passOn()
  })

  return {
    isTakenBeside: (tabId) =>
      store.getState().tabs.some((tab) => tab.id !== tabId && holdsPrimary(tab.queryLifecycle)),

    waitForTurn: ({ id, queryGeneration }) =>
      new Promise((release) => {
        waiters.get(id)?.release(false)
        waiters.set(id, { generation: queryGeneration, release })
        passOn() // the other tab may have finished by now
      }),
  }
}

/** Lets the tab that has waited longest begin; undefined when none may. */
function promoteQueuedTabs(
  tabs: readonly WorkbenchTab[],
  now: number,
): readonly WorkbenchTab[] | undefined {
  if (tabs.some((tab) => holdsPrimary(tab.queryLifecycle))) return undefined
  const queued = tabs.filter((tab) => tab.queryLifecycle.phase === 'queued')
  const [next] = queued.toSorted((a, b) => a.queryLifecycle.since - b.queryLifecycle.since)
  if (!next) return undefined
  const queryLifecycle = reduceLifecycle(next.queryLifecycle, { type: 'begin', now })
  return tabs.with(tabs.indexOf(next), { ...next, queryLifecycle })
}
