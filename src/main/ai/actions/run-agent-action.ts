// Asks the user about one action of the assistant and answers the model. Every refusal is an answer too, so
// that the chat goes on.

import type { AiActionResult } from '../../../shared/ai/agent-actions'
import type { AiEvent } from '../../../shared/ai/ai-event'
import type { AiChatRequest } from '../../../shared/ai/chat'
import { normalizeAction, type AgentAction } from '../../../shared/ai/normalize-action'
import type { MemoryTools } from '../memory/memory-options'
import { actionKey, pendingActions } from './running-chats'
import { defaultActionResult, memoryActionResult } from './shape-action-result'

/** Returns why the chat may not go on, or undefined when it may. */
export type ChatGuard = () => string | undefined | Promise<string | undefined>

/** `released` are the texts that an error may quote, since the model has them. */
type ShapeActionResult = (
  answer: AiActionResult,
  released: readonly string[],
) => string | Promise<string>

export interface AgentActionOptions {
  readonly actionGuard?: ChatGuard | undefined
  readonly memoryTools?: MemoryTools | undefined // absent while the connection keeps no notes
  readonly shapeActionResult?: ShapeActionResult | undefined
}

export interface AgentActionCall {
  readonly send: (event: AiEvent) => void
  readonly req: Pick<AiChatRequest, 'requestId' | 'engine'>
  readonly call: { readonly id: string; readonly name: string }
  readonly args: Record<string, unknown>
  readonly released?: readonly string[]
  readonly options: AgentActionOptions
  readonly signal: AbortSignal
  readonly windowGone: () => boolean
}

const GAVE_UP = 'The assistant stopped waiting for an answer.'

/** Waits for the user's decision and returns the JSON text that the model receives. */
export async function runAgentAction({
  send,
  req,
  call,
  args,
  released = [],
  options,
  signal,
  windowGone,
}: AgentActionCall): Promise<string> {
  const checked = normalizeAction(call.name, args, req.engine)
  if (!checked.ok) return rejected(checked.error)
  const refusal = await options.actionGuard?.()
  if (refusal !== undefined) return rejected(refusal)
  const card = cardArgs(checked.action, args, options.memoryTools)
  if (!card.ok) return rejected(card.error)
  if (signal.aborted || windowGone()) {
    return JSON.stringify({ outcome: 'cancelled', note: 'The chat was stopped.' })
  }

  const { requestId } = req
  const { id: callId } = call
  const { name } = checked.action
  const answer = await new Promise<AiActionResult>((resolve) => {
    pendingActions.set(actionKey(requestId, callId), { requestId, resolve })
    send({ kind: 'action', requestId, callId, name, args: card.args })
    // A coding agent can give up on one call and go on. It may then propose the same change again, so the old
    // card must not be approved any more.
    const withdraw = () => send({ kind: 'withdraw', requestId, callId, reason: GAVE_UP })
    signal.addEventListener('abort', withdraw, { once: true })
  })
  if (name === 'remember' || name === 'forget') return memoryActionResult(name, answer)
  const { shapeActionResult = defaultActionResult } = options
  return shapeActionResult(answer, released)
}

type Card =
  | { readonly ok: true; readonly args: Record<string, unknown> }
  | { readonly ok: false; readonly error: string }

/** Notes are looked up first, so that the card shows what would be kept or removed. */
function cardArgs(
  action: AgentAction,
  args: Record<string, unknown>,
  memoryTools: MemoryTools | undefined,
): Card {
  if (action.name !== 'remember' && action.name !== 'forget') return { ok: true, args }
  if (!memoryTools) return { ok: false, error: 'memory is turned off for this connection' }
  if (action.name === 'remember') {
    const error = memoryTools.checkRemember(action.text)
    return error === null ? { ok: true, args: { text: action.text } } : { ok: false, error }
  }
  const found = memoryTools.resolveForget(action.id)
  return found.ok ? { ok: true, args: { id: found.id, text: found.text } } : found
}

function rejected(reason: string): string {
  return JSON.stringify({ error: `rejected: ${reason}` })
}
