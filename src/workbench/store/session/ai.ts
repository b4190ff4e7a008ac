// The chat with the assistant.

import type { AiTurn } from './chat-turn'
import type { AgentCards } from './agent-card'
import type { AiEvent } from '../../../shared/ai/ai-event'
import type { AttachedImage } from './attached-image'

export interface AiSlice {
  aiChat: readonly AiTurn[]
  aiPending: boolean // an answer is being written, or a proposal waits
  aiRequestId: string | null // of that answer or proposal
  aiChatConnectionId: string | null
  aiActions: AgentCards

  /** Resolves to false when nothing was sent, or when the question failed; its turn then shows the reason. */
  aiAsk(prompt: string, options?: AskOptions): Promise<boolean>
  aiCancel(): Promise<void>
  aiClear(): void
  aiApplyEvent(event: AiEvent): void
  aiApproveAction(cardId: string): Promise<void>
  aiRejectAction(cardId: string, reason?: string): void
  aiUndoAction(cardId: string): Promise<void>
  aiEditMemoryAction(cardId: string, text: string): void
}

export interface AskOptions {
  readonly images?: readonly AttachedImage[]
  readonly withSchema?: boolean
}
