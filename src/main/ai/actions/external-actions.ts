// Shows the user what an outside AI client proposes, as a card like those of a chat, and takes the card back
// when the client gives up before the user has decided.

import { randomUUID } from 'node:crypto'
import type { AgentActionName, AiActionResult } from '../../../shared/ai/agent-actions'
import type { AiEvent } from '../../../shared/ai/ai-event'
import { normalizeAction } from '../../../shared/ai/normalize-action'
import { actionKey, pendingActions } from './running-chats'
import { submitAiActionResult } from './submit-action-result'

const WITHDRAW_AFTER_MS = 5_000 // a click may already be on its way

interface OpenExternalAction {
  approved: boolean
  withdrawTimer?: NodeJS.Timeout
}

/** By `actionKey`. */
const externalActions = new Map<string, OpenExternalAction>()

export interface ExternalActionRequest {
  /** Undefined while no window is open. */
  readonly win: { readonly send: (event: AiEvent) => void } | undefined
  readonly client: string
  readonly connectionId: string
  readonly engine: string
  readonly name: AgentActionName
  readonly args: Record<string, unknown>
}

export interface ExternalAction {
  readonly requestId: string
  readonly callId: string
  readonly result: Promise<AiActionResult>
  readonly approved: () => boolean
  /** Takes the card back. Returns false when it is too late: the user has approved it, or it is answered. */
  readonly withdraw: (reason: string) => boolean
}

export function startExternalAction({
  win,
  client,
  connectionId,
  engine,
  name,
  args,
}: ExternalActionRequest):
  | { readonly ok: false; readonly note: string }
  | { readonly ok: true; readonly action: ExternalAction } {
  if (!win) return { ok: false, note: 'Ketrel has no open window. Open Ketrel and try again.' }
  const checked = normalizeAction(name, args, engine)
  if (!checked.ok) return { ok: false, note: `rejected: ${checked.error}` }

  const requestId = `mcp-${randomUUID()}`
  const callId = 'call-1'
  const key = actionKey(requestId, callId)
  const open: OpenExternalAction = { approved: false }
  externalActions.set(key, open)
  const result = new Promise<AiActionResult>((resolve) => {
    pendingActions.set(key, {
      requestId,
      resolve(answer) {
        clearTimeout(open.withdrawTimer)
        externalActions.delete(key)
        resolve(answer)
        win.send({ kind: 'done', requestId })
      },
    })
  })
  const proposes = name === 'propose_change' ? 'change' : 'note'
  win.send({ kind: 'external', requestId, connectionId, client, proposes })
  win.send({ kind: 'action', requestId, callId, name, args })

  const withdraw = (reason: string): boolean => {
    if (open.approved || !externalActions.has(key)) return false
    win.send({ kind: 'withdraw', requestId, callId, reason })
    open.withdrawTimer ??= setTimeout(() => {
      if (open.approved) return
      submitAiActionResult({ requestId, callId, outcome: 'cancelled', note: reason })
    }, WITHDRAW_AFTER_MS)
    return true
  }
  return {
    ok: true,
    action: { requestId, callId, result, approved: () => open.approved, withdraw },
  }
}

/**
 * Notes that the user approved the card or took the approval back. Returns false for any other card
 * than one of an outside AI client.
 */
export function markExternalApproved(
  requestId: unknown,
  callId: unknown,
  approved?: unknown,
): boolean {
  if (typeof requestId !== 'string' || typeof callId !== 'string') return false
  const open = externalActions.get(actionKey(requestId, callId))
  if (!open) return false
  open.approved = approved !== false
  return true
}
