import { expect, test } from 'vitest'
import {
  AiChatRequest,
  type AiContentPart,
  type AiMessage,
  capHistoryImages,
  contentText,
} from './chat'
import { AI_IMAGE_REMOVED_TEXT } from './images'

const image = (url = 'data:image/png;base64,iVBORw=='): AiContentPart => ({
  type: 'image_url',
  image_url: { url },
})
const images = (count: number, role: AiMessage['role'] = 'user'): AiMessage => ({
  role,
  content: Array.from({ length: count }, () => image()),
})
const from = (url: string): AiMessage => ({ role: 'user', content: [image(url)] })

const wrongType = 'Only png, jpeg, webp or gif data URLs are allowed'
const longest = `data:image/png;base64,${'A'.repeat(4 * 1024 * 1024 - 22)}`

test.each<[string, AiMessage[], string[]]>([
  ['twelve images in two messages', [images(6), images(6)], []],
  ['a thirteenth image', [images(6), images(6), images(1)], ['At most 12 images per request']],
  [
    'an assistant with seven images',
    [images(7, 'assistant')],
    ['Only user messages can carry images', 'At most 6 images per message'],
  ],
  ['the longest image', [from(longest)], []],
  ['one character more', [from(`${longest}A`)], [wrongType]],
  ['a drawing that may hold scripts', [from('data:image/svg+xml;base64,AAAA')], [wrongType]],
  ['an address to fetch', [from('https://example.org/a.png')], [wrongType]],
])('%s', (_, messages, problems) => {
  const { error } = AiChatRequest.safeParse({ requestId: '1', messages })
  expect((error?.issues ?? []).map(({ message }) => message)).toEqual(problems)
})

test('the oldest images give way, each leaving its marker', () => {
  const history = [images(5), images(5), images(5)]
  const [first, ...newer] = capHistoryImages(history)
  const marker = { type: 'text', text: AI_IMAGE_REMOVED_TEXT }
  expect(first?.content).toEqual([marker, marker, marker, image(), image()])
  expect(newer).toEqual(history.slice(1))
  expect(contentText(first?.content ?? '')).toBe(Array(3).fill(AI_IMAGE_REMOVED_TEXT).join('\n'))
  expect(history[0]).toEqual(images(5))
})
