// The application asks before it closes the window. What would be lost, only the page knows; it tells
// whenever the answer changes.

import type { AppUnsavedState } from '../../shared/connections/app-state'
import { pendingEditCount } from '../store/edits/edits-by-tab'
import { ipc } from '../base/ipc'
import { safeRunPending } from '../store/safe-run/safe-run-state'
import type { Session, SessionStore } from '../store/session'
import { unrestorableDirtyTabs } from '../store/tabs/tab-persistence'

export function reportUnsavedState(store: SessionStore): () => void {
  let lastSent = ''
  return store.subscribe((session) => {
    const state = unsavedState(session)
    const key = Object.values(state).join(':')
    if (key === lastSent) return
    lastSent = key
    void send(state)
  })
}

function unsavedState(session: Session): AppUnsavedState {
  return {
    openTransaction: session.txnState !== 'none',
    pendingEdits: pendingEditCount(session.pendingEditsByTab),
    runningQuery: session.tabs.some((tab) => tab.queryRunState === 'running'),
    safeRunPending: safeRunPending(session.safeRun),
    unsavedSqlTabs: unrestorableDirtyTabs(session),
  }
}

async function send(state: AppUnsavedState): Promise<void> {
  try {
    await ipc.app.setUnsavedState(state)
  } catch {
    // The application goes by what it heard last.
  }
}
