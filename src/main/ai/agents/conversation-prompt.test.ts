import { expect, test } from 'vitest'
import type { AiMessage } from '../../../shared/ai/chat'
import { conversationPrompt } from './conversation-prompt'

const image = (data: string) =>
  ({ type: 'image_url', image_url: { url: `data:image/png;base64,${data}` } }) as const
const user = (content: AiMessage['content']): AiMessage => ({ role: 'user', content })
const assistant = (content: string): AiMessage => ({ role: 'assistant', content })

test('the latest message stands alone, or below what was said before', () => {
  const system: AiMessage = { role: 'system', content: 'Be brief.' }
  const latest = user([{ type: 'text', text: ' Why? ' }, image('AAAA')])
  expect(conversationPrompt([system, latest])).toEqual({
    prompt: ' Why? ',
    images: [{ mediaType: 'image/png', data: 'AAAA', url: 'data:image/png;base64,AAAA' }],
  })
  const earlier = [user([image('BBBB'), image('CCCC')]), assistant('A chart.\n'), assistant(' ')]
  const { prompt, images } = conversationPrompt([system, ...earlier, latest, assistant('later')])
  expect(prompt).toBe(
    "Conversation so far:\n\nUser:  [2 images not repeated]\n\nAssistant: A chart.\n\n---\nThe user's latest message (answer this one):\n\n Why? ",
  )
  expect(images).toHaveLength(1)
})

test('of a long conversation the end is kept', () => {
  const { prompt } = conversationPrompt([assistant(`old${'x'.repeat(60_000)}`), user('Go on')])
  expect(prompt).toMatch(
    /^Conversation so far:\n\n\[earlier messages left out\]\n\nx{60000}\n\n---/,
  )
})
