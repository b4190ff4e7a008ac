// Hands the user's answer to a card from the page to the chat or the outside AI client that waits for it.

import { AiActionResult } from '../../../shared/ai/agent-actions'
import { isRecord } from '../../../shared/is-record'
import { actionKey, pendingActions } from './running-chats'

/** Returns false when no such card waits. An invalid answer fails its card, or the model would wait for ever. */
export function submitAiActionResult(sent: unknown): boolean {
  const parsed = AiActionResult.safeParse(sent)
  if (parsed.success) return settle(parsed.data)
  if (!isRecord(sent)) return false
  const { requestId, callId } = sent
  if (typeof requestId !== 'string' || typeof callId !== 'string') return false
  const note = 'The app sent an invalid result for this action.'
  return settle({ requestId, callId, outcome: 'failed', note })
}

function settle(answer: AiActionResult): boolean {
  const key = actionKey(answer.requestId, answer.callId)
  const action = pendingActions.get(key)
  if (!action) return false
  pendingActions.delete(key)
  action.resolve(answer)
  return true
}
