// Handles what the application sends to the page: menu commands, notices, lost connections, updates.

import { menuChannel, MENU_OPERATIONS } from '../../shared/bridge/channels'
import { readConnectError } from '../../shared/connections/connect-error'
import { ConnectionRecovered } from '../../shared/connections/connection-recovered'
import { chooseCommand } from '../commands/choose-command'
import { tellWhyNot } from '../commands/tell-why-not'
import { routeAiTaskEvent } from '../ai/tasks/pending-tasks'
import { useDataFiles } from '../store/data-files/use-data-files'
import { ipc } from '../base/ipc'
import { followUpdates } from '../settings/updates/use-update'
import { flushDrafts } from '../store/notebook/notebook-draft'
import { flushPersistedTabs } from '../store/tabs/tab-persistence'
import { tellLostTransaction } from '../store/query/tell-lost-transaction'
import { useReconnect } from '../store/use-reconnect'
import { useSession } from '../store/use-session'
import { useUpdateToasts } from '../store/use-update-toasts'
import { showSnapshot } from '../store/workspace/use-workspace'
import { bridgePlatform } from '../base/page-platform'
import { hasOpenWork } from '../ui/open-work'
import { answerLaunch } from './launch/answer-launch'
import { answerClosing } from './report-unsaved-state'
import { wakeOnNextPress } from './wake-connection'

const BACK_SHOWN_MS = 8_000

/** Returns a function that stops listening. */
export function listenToApplication(): () => void {
  if (!bridgePlatform()) return () => {} // `markPlatform` has reported the missing bridge
  const { on } = ketrelEvents
  // The getter itself, not a snapshot: each handler calls it when its event arrives and so sees
  // the current state.
  const session = useSession.getState
  // Each entry is the function that ends its subscription. Anything added here must return one, as
  // the cleanup below calls them all.
  const subscriptions = [
    ...MENU_OPERATIONS.map((operation) =>
      on(menuChannel(operation), () => {
        // chooseCommand returns something falsy when the command could not run, and the user is
        // then told why.
        if (!chooseCommand(operation)) tellWhyNot(operation)
      }),
    ),
    on('ketrel:update:prepare', prepareForRestart),
    followUpdates(),
    answerClosing(useSession),
    on('ketrel:datafile:opening', (openedPercent) => useDataFiles.setState({ openedPercent })),
    on('ketrel:pg:notice', (notice) => session().appendPgNotice(notice)),
    on('ketrel:txn:state', (txnState) => useSession.setState({ txnState })),
    on('ketrel:ai:event', (event) => {
      // Events that belong to a background task are claimed first; only unclaimed ones reach the
      // session.
      if (!routeAiTaskEvent(event)) session().aiApplyEvent(event)
    }),
    on('ketrel:workspace:changed', showSnapshot),
    on('ketrel:launch:action', (action) => void answerLaunch(action)),
    on('ketrel:worker:reset', bringBackLostSession),
    on('ketrel:conn:asleep', wakeOnNextPress),
    on('ketrel:conn:searchPath', (searchPath) => useSession.setState({ searchPath })),
    on('ketrel:conn:recovered', (event) => {
      // The payload is checked against the schema, and one that does not fit is dropped without
      // touching the session.
      const { data } = ConnectionRecovered.safeParse(event)
      if (data) session().handleConnectionRecovered(data)
    }),
  ]
  // Held in a constant because removeEventListener needs the very same function to take it off
  // again.
  const { retryAtOnce } = useReconnect.getState()
  window.addEventListener('online', retryAtOnce)
  return () => {
    window.removeEventListener('online', retryAtOnce)
    subscriptions.forEach((end) => end())
  }
}

/**
 * The state is read before handleWorkerReset, which changes it: afterwards the session is idle,
 * and neither the open transaction nor the lost connection could be told from it. A null failure
 * means that no error came with the reset.
 */
function bringBackLostSession(failure: string | null): void {
  const { connectionState, activeConfig, savedConnections, txnState, handleWorkerReset } =
    useSession.getState()
  const known = failure === null ? undefined : readConnectError(failure)
  handleWorkerReset(known)
  if (txnState !== 'none') {
    tellLostTransaction()
  }
  // Only an established connection is opened again. If the page was still connecting, `lost` is
  // undefined, matches no saved connection, and no reconnect starts. A connection that is not in
  // the saved list is not reopened either.
  const lost = connectionState === 'connected' ? activeConfig?.id : undefined
  const saved = savedConnections.find(({ id }) => id === lost)
  if (saved) useReconnect.getState().start(saved, 'lost', known)
  // Read afresh, since the values taken at the top date from before the reset.
  if (hasOpenWork() && useSession.getState().isLostScreenKept)
    tellKeptWork({ comesBack: saved !== undefined })
}

/** Says that typed text was kept when the connection was lost. Its dialog covers other messages about that. */
function tellKeptWork({ comesBack }: { comesBack: boolean }): void {
  // Offered only if a reconnect was started; otherwise the text tells the user to copy the work.
  const reconnect = () => void useReconnect.getState().reconnectNow()
  const { push, dismiss } = useUpdateToasts.getState()
  const id = push({
    id: 'kept-work',
    tone: 'warn',
    title: 'The connection was lost',
    detail: comesBack
      ? 'What you typed is not saved. It stays here, and can be saved once the connection is back.'
      : 'What you typed is not saved. Copy what you need before you close it.',
    actions: comesBack ? [{ label: 'Reconnect now', run: reconnect }] : [],
  })
  // Waits until the lost screen is no longer kept, then stops listening and closes the warning. If
  // that happened because the connection returned and there is still open work, a short notice
  // under the same id says that it can be saved. If the user gave the work up, nothing more is
  // shown.
  const unsubscribe = useSession.subscribe(({ isLostScreenKept, connectionState }) => {
    if (isLostScreenKept) return
    unsubscribe()
    dismiss(id)
    if (connectionState !== 'connected' || !hasOpenWork()) return
    const back = { title: 'The connection is back', detail: 'You can save what you typed.' }
    push({ id, tone: 'info', ...back, actions: [] }, BACK_SHOWN_MS)
  })
}

/** The application restarts for an update as soon as this has answered. */
function prepareForRestart(): void {
  // A field hands over what was typed when it loses the focus.
  ;(document.activeElement as HTMLElement | null)?.blur()
  // Comes after the blur, so that the text it handed over is included, and before the answer
  // below, because the restart follows that answer.
  void flushPersistedTabs()
  void flushDrafts()
  const { connectionState, activeConfig } = useSession.getState()
  // An id is sent only for an established connection; while connecting or idle it is null.
  // planResume treats a missing id as nothing to reopen.
  const connectionId = connectionState === 'connected' ? (activeConfig?.id ?? null) : null
  ipc.update.prepared({ connectionId }).catch((error) => {
    console.error('[ketrel] update.prepared failed', error)
  })
}
