// The chat so far, as the model reads it. Cards stand in it as one line each, so that it knows what became of
// its proposals.

import type { AiContentPart, AiMessage } from '../../../shared/ai/chat'
import type { AgentCards } from '../session/agent-card'
import { actionHistoryLine } from './actions/action-words'
import type { AiTurn } from '../session/chat-turn'

export function messagesOf(turns: readonly AiTurn[], cards: AgentCards): AiMessage[] {
  return turns
    .filter(({ external }) => external === undefined)
    .map((turn) => ({ role: turn.role, content: turnWireContent(turn, cards) }))
    .filter(({ content }) => content !== '') // some providers refuse a chat with an empty message
}

function turnWireContent(turn: AiTurn, cards: AgentCards): AiMessage['content'] {
  const text = turnHistoryContent(turn, cards)
  if (turn.role !== 'user' || !turn.images?.length) return text
  const images = turn.images.map(({ dataUrl }): AiContentPart => ({
    type: 'image_url',
    image_url: { url: dataUrl },
  }))
  return text.trim() ? [...images, { type: 'text', text }] : images
}

function turnHistoryContent({ role, content, parts }: AiTurn, cards: AgentCards): string {
  if (role === 'user' || !parts) return content
  const lines = parts.map((part) => {
    if (part.kind === 'text') return part.text.trim()
    const card = cards.get(part.actionId)
    if (!card) return ''
    // The model reads only why a card was rejected. The other notes are for the user, who has read them on the card.
    const reason = card.status === 'rejected' ? card.note : undefined
    return actionHistoryLine(card.action, card.status, reason)
  })
  return lines.filter(Boolean).join('\n')
}
