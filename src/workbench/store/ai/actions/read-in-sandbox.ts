// Runs a read of the assistant beside the user's own session, in one that cannot write. Its tab shows it like
// any other run, and Cancel there stops only this.

import { errorText } from '../../../../shared/errors/error-text'
import { lossOf, type Loss } from '../../../../shared/errors/loss'
import { codeOfServerText, serverText } from '../../../../shared/errors/written-by-routine'
import { ipc } from '../../../base/ipc'
import { reduceLifecycle } from '../../session/query-lifecycle'
import { FRESH_GRID } from '../../query/run-statements'
import { resultPatch } from '../../query/tab-results'
import { patchTabById } from '../../tabs/patch-tab'
import type { TabPatch, WorkbenchTab } from '../../session/workbench-tab'
import { watchSession } from '../../watch-session'
import { affectedNote, resultData } from './action-result'
import type { CardRun } from './card-desk'

export async function readInSandbox(
  { store, desk, card: { id } }: CardRun,
  tabId: string,
  sql: string,
): Promise<void> {
  const { getState: get, setState: set } = store
  // Taken before the read starts, so that publish can tell later whether the session is still the
  // same.
  const isSameSession = watchSession(get)
  const findTab = () => get().tabs.find((tab) => tab.id === tabId)
  // Marks this run: a tab at generation 3 goes to 4, and a later run there raises it further,
  // which publish notices.
  const generation = (findTab()?.queryGeneration ?? 0) + 1
  const now = Date.now()
  // Clears the earlier error, result and notices together with the start, so the tab never shows
  // them beside a running query.
  patchTabById(set, tabId, {
    queryRunState: 'running',
    queryLifecycle: { phase: 'running', since: now, startedAt: now, aux: true },
    queryError: null,
    queryErrorSql: null,
    queryErrorRange: null,
    queryFailedIn: undefined,
    queryGeneration: generation,
    runStartedAt: now,
    ...resultPatch([], 0),
    queryNotices: [],
  })

  /** Changes the tab, unless something else has run there since. */
  function publish(patchOf: (tab: WorkbenchTab) => TabPatch): void {
    // A closed tab has no generation and fails this comparison too, so nothing is written for it.
    const tab = findTab()
    if (tab?.queryGeneration !== generation) return
    // After a change of session even a successful result is replaced by the failure text.
    patchTabById(set, tabId, isSameSession() ? patchOf(tab) : failed(tab, CONNECTION_CHANGED, sql))
  }

  try {
    const result = { ...(await ipc.ai.runReadOnly(sql, tabId)), sql }
    publish(() => ({ queryRunState: 'idle', ...resultPatch([result], 0), ...FRESH_GRID }))
    // Asked after the read, since closing the tab does not stop this function. The card is then
    // cancelled although a result came back.
    if (!findTab()) desk.settle(id, 'cancelled', 'The tab was closed before the query finished.')
    else {
      // Built from the result itself and not from the tab, which may show a newer run by now.
      const data = resultData(result, get().activeConfig?.engine)
      desk.settle(id, 'applied', affectedNote(result), { data })
    }
  } catch (error) {
    const message = errorText(error)
    const queryErrorCode = codeOfServerText(error)
    publish((tab) => ({ ...failed(tab, message, sql, lossOf(error)), queryErrorCode }))
    // Has no effect on a card that was cancelled meanwhile, because settle answers only for open
    // ones. The note holds the general message, and dbError the server's text if there is one.
    desk.fail(id, message, { dbError: serverText(error) })
  }
}

const CONNECTION_CHANGED =
  'The connection changed while the query was running, so its result is gone. Run it again.'

/**
 * Lets the lifecycle decide how the failure is recorded, because it knows whether a cancel came
 * before.
 */
function failed(tab: WorkbenchTab, message: string, sql: string, loss?: Loss): TabPatch {
  const queryLifecycle = reduceLifecycle(tab.queryLifecycle, {
    type: 'fail',
    now: Date.now(),
    message,
    loss,
  })
  const queryError = queryLifecycle.message ?? message // after a cancel, says so in place of the server's error
  return { queryRunState: 'idle', queryLifecycle, queryError, queryErrorSql: sql }
}
