// Ends a card that nobody will answer any more, and stops what it has started. The card's last note must say
// truthfully whether data was changed.

import { cancelRun } from '../../query/cancel-run'
import type { SessionStore } from '../../session/session'
import type { AgentCard } from '../../session/agent-card'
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
    if (preview?.phase === 'finishing') return // the commit or rollback that is under way settles the card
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
  // Sends no cancel to another connection, where it would stop somebody else's statement. The application
  // itself stops a read in the sandbox.
  else if (tab?.queryRunState === 'running' && !card.sandboxed && isStillOpen()) {
    void cancelRun(store.setState, store.getState, tab.id)
  }

  function isStillOpen(): boolean {
    return session.connectionState === 'connected' && session.activeConfig?.id === card.connectionId
  }
}
