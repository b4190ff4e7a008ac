// Puts the proposal of an outside AI client before the user, who may be in another program right now.

import type { AppContext } from '../../app-context'
import { startExternalAction } from '../../ai/actions/external-actions'
import type { ProposalParts, ProposalRequest } from './proposals'

/**
 * Returns the started action, or the refusal with its note, just as it came. The window is brought
 * forward only once the action has started.
 */
export function showProposal(
  { kind, client, connectionId, connectionName, args }: ProposalRequest,
  { mainWindow, push, shell, vault }: Pick<AppContext, 'mainWindow' | 'push' | 'shell' | 'vault'>,
): ReturnType<ProposalParts['start']> {
  const window = mainWindow.current
  const started = startExternalAction({
    win: window && { send: (event) => push('ketrel:ai:event', event) },
    client,
    connectionId,
    args,
    engine: vault.listConnections().find(({ id }) => id === connectionId)?.engine ?? 'postgres',
    name: kind === 'change' ? 'propose_change' : 'remember',
  })
  // A refusal leaves the user undisturbed.
  if (!started.ok || !window) return started
  // Must be read before the window comes forward, which may itself give it the focus.
  const wasFocused = window.isFocused
  window.comeForward()
  // Someone already working in the window sees the proposal there and needs no notification.
  if (!wasFocused) {
    const wish = kind === 'change' ? 'change data' : 'add a note'
    shell.system.notify(`${client} wants to ${wish}`, `Review it in Ketrel (${connectionName}).`)
  }
  return started
}
