// Which chats run and which of their actions wait for the user, so that a cancel ends both at once.

import type { AiActionResult } from '../../../shared/ai/agent-actions'

/** By request id. */
export const inflight = new Map<string, AbortController>()

export interface PendingAction {
  readonly requestId: string
  readonly resolve: (answer: AiActionResult) => void
}

/** By `actionKey`: the cards that wait for an answer, of chats and of outside AI clients. */
export const pendingActions = new Map<string, PendingAction>()

export function actionKey(requestId: string, callId: string): string {
  return `${requestId}:${callId}`
}

export function cancelAiChat(requestId: string): void {
  const running = inflight.get(requestId)
  inflight.delete(requestId)
  running?.abort()
  cancelPendingActions(requestId)
}

/** Cancels all chats and all open cards, those of outside AI clients included: nobody is left to answer them. */
export function cancelAllAiChats(): void {
  for (const requestId of [...inflight.keys()]) cancelAiChat(requestId)
  const waiting = new Set([...pendingActions.values()].map(({ requestId }) => requestId))
  waiting.forEach(cancelPendingActions)
}

/** Answers the chat's open cards as cancelled. */
export function cancelPendingActions(requestId: string): void {
  for (const [key, action] of [...pendingActions]) {
    if (action.requestId !== requestId) continue
    pendingActions.delete(key)
    const callId = key.slice(actionKey(requestId, '').length)
    action.resolve({ requestId, callId, outcome: 'cancelled', note: 'The chat was stopped.' })
  }
}
