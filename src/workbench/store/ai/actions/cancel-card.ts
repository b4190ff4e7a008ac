// Ends a card that nobody will answer any more, and stops what it has started. What it says afterwards has to
// be true of the data.

import { cancelRun } from '../../query/cancel-run'
import type { SessionStore } from '../../session'
import type { AgentCard } from './agent-card'
import type { CardDesk } from './card-desk'
import { previewOf } from './preview-change'
import { asksAbout } from './run-in-tab'

export function cancelCard(
  store: SessionStore,
  desk: CardDesk,
  card: AgentCard,
  reason: string,
  options: { readonly send: boolean },
): void {
  const end = (note: string) => void desk.settle(card.id, 'cancelled', note, options)
  if (card.status === 'pending' || card.tabId === undefined) return end(reason)
  const session = store.getState()
  const isAsked = asksAbout(session, card.tabId)

  if (card.mode === 'preview') {
    const preview = previewOf(session, card)
    if (preview?.phase === 'finishing') return // the decision on its way also decides about the card
    if (isAsked) {
      end('Stopped before anything ran.')
      session.cancelProdGate()
    } else if (preview?.phase === 'running' || preview?.phase === 'review') {
      end('Stopped; the preview was rolled back. Nothing changed.')
      void session.rollbackSafeRun('user')
    } else end(reason)
    return
  }

  const tab = session.tabs.find(({ id }) => id === card.tabId)
  const hasStarted =
    tab !== undefined &&
    tab.queryGeneration > (card.startGen ?? Infinity) &&
    tab.queryLifecycle.phase !== 'queued'
  if (card.mode === undefined) end(reason)
  else if (hasStarted || !tab) end('Stopped; the statement may have run. Check the data.')
  else end('Stopped before the statement ran.')

  if (isAsked) session.cancelProdGate()
  // On another connection there is nothing of the card to stop, only somebody else's statement. The
  // application stops a read in the sandbox itself.
  else if (tab?.queryRunState === 'running' && !card.sandboxed && isStillOpen()) {
    void cancelRun(store.setState, store.getState, tab.id)
  }

  function isStillOpen(): boolean {
    return session.connectionState === 'connected' && session.activeConfig?.id === card.connectionId
  }
}
