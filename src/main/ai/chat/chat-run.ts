// One running chat, as the code that talks to its model sees it.

import type { AiEvent } from '../../../shared/ai/ai-event'
import type { AiChatRequest } from '../../../shared/ai/chat'
import type { AiChatOptions } from './chat-options'

export interface ChatRun {
  readonly req: AiChatRequest
  readonly apiKey: string // OpenRouter's; empty for the others
  readonly defaultModel: string
  readonly options: AiChatOptions
  readonly signal: AbortSignal
  /** Reaches the page, unless the chat was cancelled. */
  readonly send: (event: AiEvent) => void
  readonly windowGone: () => boolean
}
