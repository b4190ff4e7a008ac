// What a tab says when something was to be run and was not sent.

import { IDLE_LIFECYCLE } from '../session/query-lifecycle'
import type { SessionGet, SessionSet } from '../session/session'
import type { TabPatch } from '../session/workbench-tab'
import { patchTabById } from '../tabs/patch-tab'
import { useUpdateToasts } from '../use-update-toasts'

const TOAST_MS = 10_000
const BACK_BUT_NOT_RUN =
  'The connection is back. Nothing was run, because you went on meanwhile. Run it again.'

export function notRun(message: string): TabPatch {
  return {
    queryRunState: 'idle',
    queryLifecycle: IDLE_LIFECYCLE,
    queryError: message,
    queryErrorCode: undefined,
    queryErrorSql: null,
    queryErrorRange: null,
    queryFailedIn: undefined,
    errorTabHiddenGen: -1, // an older result must not pass for the answer
  }
}

/** Opens a lost connection again to run something. Returns whether it may run now; if not, says why. */
export async function reopenToRun(
  set: SessionSet,
  get: SessionGet,
  tabId: string,
): Promise<boolean> {
  if (await get().reopenLost()) return true
  const { tabs, connectionState, connectionError } = get()
  const message = connectionState === 'connected' ? BACK_BUT_NOT_RUN : connectionError
  if (message === null) return false
  // That a change may have been made before stays to be read.
  if (tabs.find(({ id }) => id === tabId)?.queryLifecycle.phase === 'unknown') {
    const toast = { id: 'not-run', tone: 'warn', title: 'Not run', detail: message } as const
    useUpdateToasts.getState().push({ ...toast, actions: [] }, TOAST_MS)
  } else patchTabById(set, tabId, notRun(message))
  return false
}
