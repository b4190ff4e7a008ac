// The cards of the chat, and the one answer that each of them sends. Carrying out a card takes long, and
// meanwhile it may be cancelled. So a card settles once, and whatever comes later changes nothing.

import type { AiActionResult } from '../../../../shared/ai/agent-actions'
import { ipc } from '../../../base/ipc'
import type { Session, SessionStore } from '../../session/session'
import { streamingTurn } from '../../session/chat-turn'
import { isOpen, type AgentCard, type CardPatch } from '../../session/agent-card'
import type { ActionData } from './action-result'

export interface CardRun {
  readonly store: SessionStore
  readonly desk: CardDesk
  readonly card: AgentCard
}

const MAX_NOTE_CHARS = 2_000
const MAX_ERROR_CHARS = 4_000

export type CardOutcome = AiActionResult['outcome']

export interface CardDesk {
  find(id: string): AgentCard | undefined
  /** Returns the card if it is still pending or running. */
  findOpen(id: string): AgentCard | undefined
  /** Adds the card to the answer that is being written. */
  add(card: AgentCard): void
  patch(id: string, patch: CardPatch): void
  /** Gives the card its final state and sends the result. Returns false if it had one already. */
  settle(id: string, outcome: CardOutcome, note?: string, more?: SettleOptions): boolean
  /**
   * Settles the card as failed with the database's error, which the model sees only if it may see rows. `patch` may
   * hold another text for it.
   */
  fail(id: string, dbError: string, patch?: CardPatch): void
  /** Resolves once the condition holds or the card is settled. */
  until(id: string, condition: (session: Session) => boolean): Promise<void>
}

export interface SettleOptions {
  readonly patch?: CardPatch
  readonly data?: ActionData | undefined
  readonly send?: boolean // false when the application has answered for the card itself
}

export function createCardDesk({ getState, setState, subscribe }: SessionStore): CardDesk {
  const find = (id: string) => getState().aiActions.get(id)

  function findOpen(id: string): AgentCard | undefined {
    const card = find(id)
    return card && isOpen(card) ? card : undefined
  }

  function patch(id: string, changes: CardPatch): void {
    setState(({ aiActions }) => {
      const card = aiActions.get(id)
      if (!card) return {}
      return { aiActions: new Map(aiActions).set(id, { ...card, ...changes } as AgentCard) }
    })
  }

  const desk: CardDesk = {
    find,
    findOpen,
    patch,

    add(card) {
      setState(({ aiActions, aiChat }) => {
        const answer = streamingTurn(aiChat)
        const part = { kind: 'action', actionId: card.id } as const
        return {
          aiActions: new Map(aiActions).set(card.id, card),
          aiChat: aiChat.map((turn) =>
            turn === answer ? { ...turn, parts: [...(turn.parts ?? []), part] } : turn,
          ),
        }
      })
    },

    settle(id, status, note, { patch: more, data, send = true } = {}) {
      if (!findOpen(id)) return false
      patch(id, { ...more, status, note })
      if (send) sendResult(find(id)!, status, data)
      return true
    },

    fail: (id, dbError, more) =>
      void desk.settle(id, 'failed', dbError, { patch: { dbError, ...more } }),

    until: (id, condition) =>
      new Promise((resolve) => {
        const isOver = () => !findOpen(id) || condition(getState())
        if (isOver()) return resolve()
        const stop = subscribe(() => {
          if (!isOver()) return
          stop()
          resolve()
        })
      }),
  }
  return desk
}

/** Sends the result without waiting: the application also ends a card whose result never arrives. */
export function sendResult(card: AgentCard, outcome: CardOutcome, data?: ActionData): void {
  const { requestId, callId, note, dbError, memoryId } = card
  const result: AiActionResult = {
    requestId,
    callId,
    outcome,
    ...(note && { note: note.slice(0, MAX_NOTE_CHARS) }),
    ...(dbError && { dbError: dbError.slice(0, MAX_ERROR_CHARS) }),
    ...(memoryId && { memoryId }),
    ...(data && { data }),
  }
  ipc.ai.actionResult(result).catch(() => {})
}

/** Resolves in a later turn of the event loop, after everything that the current change of the store has started. */
export function nextTurn(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve))
}
