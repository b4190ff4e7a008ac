// Stops what a tab runs. A cancel is only a request: the tab waits for the statement's own answer
// before it says how the run ended.

import { ipc } from '../../base/ipc'
import { patchTabById } from '../tabs/patch-tab'
import { executingTabId } from './primary-requests'
import { CANCELLED_NOTE, reduceLifecycle, type LifecycleEvent } from './query-lifecycle'
import type { SessionGet, SessionSet } from '../session'
import { dropPageRequest } from '../tables/table-requests'

const RETRY_MS = 250
const RETRIES = 4 // while the statement is still on its way to the server

const notStarted = 'Cancelled before it started. Nothing was sent to the server.'
export const CANCEL_REFUSALS = {
  unsupported: 'This engine cannot stop a running statement.',
  failed: 'The server did not confirm the cancel. Try again, or disconnect to stop it.',
  'no-session':
    'Only a second session could stop this statement, and the server lets this login open none. ' +
    'It runs to its end there, even if you disconnect.',
}
// SQLite has no server that could stop the statement, and another try would change nothing.
const sqliteRefusal =
  'SQLite cannot stop this statement without losing uncommitted changes or temporary tables. ' +
  'Disconnect to stop it anyway.'

export async function cancelRun(
  set: SessionSet,
  get: SessionGet,
  tabId = get().activeTabId,
): Promise<void> {
  const tab = get().tabs.find((candidate) => candidate.id === tabId)
  if (!tab) return
  const { id, kind, queryGeneration, queryLifecycle } = tab
  if (queryLifecycle.phase === 'queued') {
    patchTabById(set, id, {
      queryRunState: 'idle',
      queryLifecycle: { phase: 'cancelled', since: Date.now(), message: notStarted },
      queryError: notStarted,
      queryErrorSql: null,
    })
    return
  }
  if (queryLifecycle.phase !== 'running' && queryLifecycle.phase !== 'cancelling') return
  change({ type: 'cancel', now: Date.now() })

  try {
    if (queryLifecycle.aux) {
      await ipc.query.cancelAux(id)
      return
    }
    for (let retries = 0; isCancelling(); await delay(RETRY_MS)) {
      const executing = executingTabId(get)
      if (kind === 'table' && executing !== id) {
        dropPageRequest(id)
        patchTabById(set, id, { queryRunState: 'idle', queryError: CANCELLED_NOTE })
        return
      }
      // A write that waits behind another tab's statement is stopped when its turn comes.
      if (executing !== undefined && executing !== id) continue
      const outcome = await ipc.query.cancel()
      if (outcome !== 'sent' && outcome !== 'nothing-running') {
        const message =
          get().activeConfig?.engine === 'sqlite' ? sqliteRefusal : CANCEL_REFUSALS[outcome]
        const runsOn = outcome === 'no-session'
        change({ type: 'cancelFailed', now: Date.now(), message, runsOn })
      }
      if (outcome !== 'nothing-running' || retries++ === RETRIES) return
    }
  } catch (error) {
    console.error('[ketrel] cancel failed', error)
    const message = 'Could not reach the server to cancel.'
    change({ type: 'cancelFailed', now: Date.now(), message })
  }

  function currentLifecycle() {
    const current = get().tabs.find((candidate) => candidate.id === id)
    const isSameRun =
      current?.queryGeneration === queryGeneration &&
      current.queryLifecycle.startedAt === queryLifecycle.startedAt
    return isSameRun ? current.queryLifecycle : undefined
  }

  function isCancelling(): boolean {
    return currentLifecycle()?.phase === 'cancelling'
  }

  function change(event: LifecycleEvent): void {
    const before = currentLifecycle()
    const after = before && reduceLifecycle(before, event)
    if (after && after !== before) patchTabById(set, id, { queryLifecycle: after })
  }
}

function delay(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms))
}
