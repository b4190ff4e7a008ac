// One turn of the chat with the assistant: what was said, and the cards that came with it.

import type { AttachedImage } from './attached-image'

export interface AiTurn {
  readonly id: string
  readonly role: 'user' | 'assistant'
  readonly content: string // the whole text
  readonly images?: readonly AttachedImage[]
  readonly streaming?: boolean // more of it is on its way
  readonly parts?: readonly TurnPart[] // text and cards, in the order in which they came
  readonly error?: string // why the answer ended
  readonly external?: ProposalOrigin // such a turn is never sent to the model
}

export type TurnPart =
  | { readonly kind: 'text'; readonly text: string }
  | { readonly kind: 'action'; readonly actionId: string }

/** The outside AI client that proposes something, and the connection it means. */
export interface ProposalOrigin {
  readonly client: string
  readonly connectionId: string
}

/** Adds text to the parts of a turn. Text that follows a card begins without blanks and line breaks. */
export function appendTurnText(parts: readonly TurnPart[] = [], text: string): readonly TurnPart[] {
  const last = parts.at(-1)
  if (last?.kind === 'text') return parts.with(-1, { kind: 'text', text: last.text + text })
  const begun = text.trimStart()
  return begun ? [...parts, { kind: 'text', text: begun }] : parts
}

/** Returns the answer that is being written, if there is one. */
export function streamingTurn(chat: readonly AiTurn[]): AiTurn | undefined {
  return chat.findLast(({ role, streaming }) => role === 'assistant' && streaming)
}
