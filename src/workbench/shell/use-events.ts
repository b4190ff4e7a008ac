// What the application tells the page while it lives.

import { useEffect } from 'react'
import type { KetrelEvents } from '../../shared/bridge/ketrel-api'
import { menuChannel, MENU_OPERATIONS } from '../../shared/bridge/channels'
import { ConnectionRecovered } from '../../shared/connections/connection-recovered'
import { runCommand } from '../commands/run-command'
import { handleDroppedDataFiles } from '../data-files/use-data-files'
import { ipc } from '../ipc'
import { flushPersistedTabs } from '../store/tab-persistence'
import { useSession } from '../store/use-session'
import { bridgePlatform } from './page-platform'

export function useEvents(): void {
  useEffect(() => {
    // Without a platform nothing is subscribed, and the effect has no cleanup to run.
    if (!bridgePlatform()) return // told when the page began
    const subscriptions = subscribe(ketrelEvents)
    // Ends the subscriptions with the view; without this, a second mount would handle an event
    // twice.
    return () => subscriptions.forEach((end) => end())
  }, [])
}

function subscribe(events: KetrelEvents): (() => void)[] {
  // The getter is kept, not a state. The subscriptions are made once, and each event has to read
  // the store as it is when the event arrives.
  const session = useSession.getState
  return [
    ...MENU_OPERATIONS.map((operation) =>
      events.on(menuChannel(operation), () => void runCommand(operation)),
    ),
    events.on('ketrel:update:prepare', prepareForRestart),
    events.on('ketrel:datafile:dropped', (result) => void handleDroppedDataFiles(result)),
    events.on('ketrel:pg:notice', (notice) => session().appendPgNotice(notice)),
    events.on('ketrel:worker:reset', loseSession),
    events.on('ketrel:conn:recovered', (event) => {
      // What does not fit the schema leaves data undefined and is dropped, since safeParse does
      // not throw.
      const { data } = ConnectionRecovered.safeParse(event)
      if (data) session().handleConnectionRecovered(data)
    }),
  ]
}

/** The application restarts for an update as soon as this has answered. */
function prepareForRestart(): void {
  // The order counts: blur handlers run at once, so what they store is there for the flush, and
  // the answer goes last.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur() // takes over what was typed
  flushPersistedTabs()
  const { connectionState, activeConfig } = useSession.getState()
  // The id is sent only while connected; in any other state it is null.
  const connectionId = connectionState === 'connected' ? (activeConfig?.id ?? null) : null
  ipc.update.prepared({ connectionId }).catch((error) => {
    console.error('[ketrel] update.prepared failed', error)
  })
}

function loseSession(): void {
  useSession.getState().handleWorkerReset()
}
