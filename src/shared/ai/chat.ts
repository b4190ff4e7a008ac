// What the page sends to the AI assistant: the messages of a chat, and what the assistant may know of
// the screen behind it.

import { z } from 'zod'
import { ConnectionEngine } from '../connections/connection-config'
import { SchemaInfo } from '../schema/schema-info'
import {
  AI_IMAGE_REMOVED_TEXT,
  AI_MAX_IMAGES_PER_MESSAGE,
  AI_MAX_IMAGES_PER_REQUEST,
  isAiImageDataUrl,
} from './images'

export const AiContentPart = z.discriminatedUnion('type', [
  z.object({ type: z.literal('text'), text: z.string() }),
  z.object({
    type: z.literal('image_url'),
    image_url: z.object({
      url: z.string().refine(isAiImageDataUrl, 'Only png, jpeg, webp or gif data URLs are allowed'),
    }),
  }),
])
export type AiContentPart = z.infer<typeof AiContentPart>

const AiMessageContent = z.union([z.string(), z.array(AiContentPart)])
type AiMessageContent = z.infer<typeof AiMessageContent>

export const AiMessage = z
  .object({
    role: z.enum(['system', 'user', 'assistant']),
    content: AiMessageContent,
  })
  .refine(({ role, content }) => role === 'user' || countImages(content) === 0, {
    error: 'Only user messages can carry images',
  })
  .refine(({ content }) => countImages(content) <= AI_MAX_IMAGES_PER_MESSAGE, {
    error: `At most ${AI_MAX_IMAGES_PER_MESSAGE} images per message`,
  })
export type AiMessage = z.infer<typeof AiMessage>

export const AiChatRequest = z.object({
  requestId: z.string(), // carried by every event of the reply, and named by a cancel
  messages: z
    .array(AiMessage)
    .refine((messages) => countAllImages(messages) <= AI_MAX_IMAGES_PER_REQUEST, {
      error: `At most ${AI_MAX_IMAGES_PER_REQUEST} images per request`,
    }),
  schema: SchemaInfo.nullable().optional(),
  engine: ConnectionEngine.default('postgres'),
  engineContext: z.string().optional(), // an overview of a connection that has no SQL schema
  model: z.string().optional(), // for this request only
  maxTokens: z.int().min(1).optional(),
  task: z.enum(['fix-sql', 'explain-plan', 'nl-filter', 'nl-view']).optional(),
  agent: z.boolean().optional(), // the model may propose actions, which the user approves
  context: z.string().max(8000).optional(), // the screen that the user has open
})
export type AiChatRequest = z.infer<typeof AiChatRequest>

export const AiListModelsRequest = z.object({
  refresh: z.boolean().optional(), // ask the provider again instead of answering from memory
})
export type AiListModelsRequest = z.infer<typeof AiListModelsRequest>

export function countImages(content: AiMessageContent): number {
  if (typeof content === 'string') return 0
  return content.filter((part) => part.type === 'image_url').length
}

export function contentText(content: AiMessageContent): string {
  if (typeof content === 'string') return content
  return content.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n')
}

// Keeps the newest images and leaves a marker where an older one stood, so that the model still knows
// there was one.
export function capHistoryImages(
  messages: readonly AiMessage[],
  max = AI_MAX_IMAGES_PER_REQUEST,
): AiMessage[] {
  let surplus = countAllImages(messages) - max
  return messages.map((message) => {
    if (surplus <= 0 || typeof message.content === 'string') return message
    const content = message.content.map((part): AiContentPart => {
      if (surplus <= 0 || part.type !== 'image_url') return part
      surplus -= 1
      return { type: 'text', text: AI_IMAGE_REMOVED_TEXT }
    })
    return { ...message, content }
  })
}

function countAllImages(messages: readonly { content: AiMessageContent }[]): number {
  return messages.reduce((count, { content }) => count + countImages(content), 0)
}
