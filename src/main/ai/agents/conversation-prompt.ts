// A coding agent takes one message, so the whole conversation becomes one: what was said before, then the latest
// message with its images.

import { contentText, countImages, type AiMessage } from '../../../shared/ai/chat'
import { counted } from '../../../shared/plural'
import type { PromptImage } from './agent-run'

const MAX_TRANSCRIPT_LENGTH = 60_000
const IMAGE = /^data:(image\/[a-z]+);base64,(.+)$/s

export function conversationPrompt(history: readonly AiMessage[]): {
  prompt: string
  images: PromptImage[]
} {
  const messages = history.filter(({ role }) => role !== 'system')
  const latestAt = messages.findLastIndex(({ role }) => role === 'user')
  const latest = messages[latestAt]
  const earlier = latest ? messages.slice(0, latestAt) : messages
  const text = latest ? contentText(latest.content) : ''
  const transcript = shortened(earlier.flatMap((message) => line(message) ?? []).join('\n\n'))
  const prompt = transcript
    ? `Conversation so far:\n\n${transcript}\n\n---\nThe user's latest message (answer this one):\n\n${text}`
    : text
  return { prompt, images: latest ? imagesOf(latest) : [] }
}

function line({ role, content }: AiMessage): string | undefined {
  const text = contentText(content).trim()
  const images = countImages(content)
  if (!text && !images) return undefined
  const note = images ? ` [${counted(images, 'image')} not repeated]` : ''
  return `${role === 'user' ? 'User' : 'Assistant'}: ${text}${note}`
}

function shortened(transcript: string): string {
  if (transcript.length <= MAX_TRANSCRIPT_LENGTH) return transcript
  return `[earlier messages left out]\n\n${transcript.slice(-MAX_TRANSCRIPT_LENGTH)}`
}

function imagesOf({ content }: AiMessage): PromptImage[] {
  if (typeof content === 'string') return []
  return content.flatMap((part) => {
    if (part.type !== 'image_url') return []
    const { url } = part.image_url
    const [, mediaType, data] = IMAGE.exec(url) ?? []
    return mediaType && data ? [{ mediaType, data, url }] : []
  })
}
