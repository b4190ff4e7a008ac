// What is sent to a chat-completions server: the conversation, with the calls of tools and their results as
// its messages.

import type { AiMessage } from '../../../shared/ai/chat'
import type { FunctionTool } from '../tools/tool-catalog'

export type ChatMessage =
  | AiMessage
  | {
      readonly role: 'assistant'
      readonly content: string
      readonly tool_calls: readonly SentToolCall[]
      /** The model's own notes, as it streamed them: some refuse to go on without them. */
      readonly reasoning_details?: readonly unknown[]
    }
  | { readonly role: 'tool'; readonly tool_call_id: string; readonly content: string }

interface SentToolCall {
  readonly id: string
  readonly type: 'function'
  readonly function: { readonly name: string; readonly arguments: string }
}

export function buildOpenRouterBody({
  model,
  messages,
  maxTokens,
  tools,
  stream = true,
}: {
  readonly model: string
  readonly messages: readonly ChatMessage[]
  readonly maxTokens?: number | undefined
  readonly tools?: readonly FunctionTool[] | undefined
  readonly stream?: boolean
}): string {
  return JSON.stringify({
    model,
    messages,
    stream,
    max_tokens: maxTokens,
    tools: tools?.length ? tools : undefined,
  })
}
