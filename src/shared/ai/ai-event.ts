// What the assistant streams to the page, in order. A chat ends with done or error, a cancelled one with
// neither.

import type { AgentActionName } from './agent-actions'

export type AiEvent = { readonly requestId: string } & (
  | { readonly kind: 'delta'; readonly text: string }
  | {
      readonly kind: 'action' // the chat waits until the user has decided
      readonly callId: string
      readonly name: AgentActionName
      readonly args: Record<string, unknown>
    }
  | { readonly kind: 'withdraw'; readonly callId: string; readonly reason: string }
  | {
      readonly kind: 'external'
      readonly connectionId: string
      readonly client: string
      readonly proposes: 'change' | 'note'
    }
  | { readonly kind: 'done' }
  | { readonly kind: 'error'; readonly message: string }
)
