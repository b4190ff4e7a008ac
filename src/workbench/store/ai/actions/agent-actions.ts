// What the assistant proposes to do in the workbench, from the first sight of a card to its answer. Nothing
// happens before the user approves it, and each card is answered once.

import { ipc } from '../../../base/ipc'
import { errorText } from '../../../../shared/errors/error-text'
import { serverText } from '../../../../shared/errors/written-by-routine'
import type { SessionStore } from '../../session/session'
import { restoreTableView } from '../../tables/table-view'
import { isOpen } from '../../session/agent-card'
import { cancelCard } from './cancel-card'
import { createCardDesk } from './card-desk'
import { connectionRefusal } from './card-refusal'
import { carryOut } from './carry-out'
import { proposeCard, type ActionEvent } from './propose-card'

const MAX_REASON_CHARS = 300

export interface AgentActions {
  /** Shows a card. A view is applied at once if the settings say so and the user has pressed nothing since asking. */
  propose(event: ActionEvent, handRests: () => boolean): Promise<void>
  approve(cardId: string): Promise<void>
  reject(cardId: string, reason?: string): void
  editMemory(cardId: string, text: string): void
  /** Puts back the view of the table that the card has changed. */
  undo(cardId: string): Promise<void>
  /** Cancels a card whose client gave up. An approved card stays as it is. */
  withdraw(requestId: string, callId: string, reason: string): void
  /** Pass `send: false` when the application answers for the cards itself. */
  cancelAll(reason: string, options?: { readonly send: boolean }): void
}

export function createAgentActions(store: SessionStore): AgentActions {
  const desk = createCardDesk(store)

  function findPending(id: string) {
    const card = desk.find(id)
    return card?.status === 'pending' ? card : undefined
  }

  async function approve(id: string): Promise<void> {
    const card = findPending(id)
    if (!card) return
    const refusal = connectionRefusal(card, store.getState())
    if (refusal !== undefined) {
      desk.settle(id, 'failed', refusal)
      return
    }
    desk.patch(id, { status: 'running', note: undefined })
    ipc.ai.actionApproved(card.requestId, card.callId, true).catch(() => {})
    try {
      await carryOut({ store, desk, card })
    } catch (error) {
      desk.fail(id, errorText(error), { dbError: serverText(error) })
    }
  }

  return {
    approve,

    async propose(event, handRests) {
      const card = await proposeCard(store, desk, event)
      const appliesViews = store.getState().settings.aiAutoApplyViews
      if (card?.name === 'show_table' && appliesViews && handRests()) await approve(card.id)
    },

    reject(id, reason = '') {
      if (findPending(id)) {
        desk.settle(id, 'rejected', reason.trim().slice(0, MAX_REASON_CHARS) || undefined)
      }
    },

    editMemory(id, memoryText) {
      if (findPending(id)?.name === 'remember') desk.patch(id, { memoryText, note: undefined })
    },

    async undo(id) {
      const { status, snapshot, tabId, undone } = desk.find(id) ?? {}
      if (status !== 'applied' || !snapshot || !tabId || undone) return
      desk.patch(id, { undone: true })
      await restoreTableView(store.setState, store.getState, tabId, snapshot).catch(() => {})
    },

    withdraw(requestId, callId, reason) {
      for (const card of store.getState().aiActions.values()) {
        const isMeant = card.requestId === requestId && card.callId === callId
        if (isMeant && card.status === 'pending') desk.settle(card.id, 'cancelled', reason)
      }
    },

    cancelAll(reason, options = { send: true }) {
      const open = [...store.getState().aiActions.values()].filter(isOpen)
      for (const card of open) cancelCard(store, desk, card, reason, options)
    },
  }
}
