// Runs the text of an approved card's tab as the user would, with every question that a run may bring up, and
// finds out what became of it.

import { keptServerText } from '../../../../shared/errors/written-by-routine'
import type { Session } from '../../session/session'
import type { WorkbenchTab } from '../../session/workbench-tab'
import { affectedNote, tabResultData } from './action-result'
import { nextTurn, type CardRun } from './card-desk'

export async function runInTab(
  { store: { getState: get }, desk, card: { id } }: CardRun,
  tabId: string,
  { isWrite }: { readonly isWrite: boolean },
): Promise<void> {
  const findTab = () => get().tabs.find((tab) => tab.id === tabId)
  const startGen = findTab()?.queryGeneration ?? 0
  const hasStarted = () => (findTab()?.queryGeneration ?? Infinity) > startGen
  const hasEnded = () => hasStarted() && findTab()?.queryRunState !== 'running'
  desk.patch(id, { startGen })
  await get().runQuery({ all: true })

  if (!hasStarted() && asksAbout(get(), tabId)) {
    await desk.until(id, (session) => hasStarted() || !asksAbout(session, tabId))
    await nextTurn() // a confirmed run starts in the same turn in which its question closes
    if (!hasStarted()) {
      desk.settle(id, 'rejected', 'The user declined the confirmation. Nothing ran.')
      return
    }
  }
  if (hasStarted()) await desk.until(id, hasEnded)

  const tab = findTab()
  if (!tab) desk.settle(id, 'cancelled', 'The tab was closed before the query finished.')
  else if (tab.queryError) {
    const dbError = keptServerText(tab.queryError, tab.queryErrorCode)
    desk.fail(id, tab.queryError, { dbError })
  } else if (!hasStarted()) desk.settle(id, 'failed', whyNotStarted(tab))
  else if (!tab.queryResult) desk.settle(id, 'failed', 'The query returned no result.')
  else {
    const { queryResult: result } = tab
    const isUncommitted = isWrite && get().txnState === 'active'
    const hasRows = !isWrite || result.columns.length > 0
    const data = hasRows ? await tabResultData(result, get) : undefined
    desk.settle(id, 'applied', affectedNote(result) + (isUncommitted ? UNCOMMITTED : ''), { data })
  }
}

const UNCOMMITTED =
  ' It ran inside an open transaction and is NOT committed yet: commit or roll back in the editor.'

function whyNotStarted({ varsBarOpen }: WorkbenchTab): string {
  return varsBarOpen
    ? 'The query uses variables. Nothing ran: fill them in and run it from the tab.'
    : 'The query did not run.'
}

/** Whether the run of this tab waits for the user's confirmation. */
export function asksAbout({ prodGate }: Session, tabId: string | undefined): boolean {
  return prodGate !== null && prodGate.kind === undefined && prodGate.tabId === tabId
}
