// Which parts of an answer are code? Between two fences of three backticks; the last may still be open while
// the answer is being written.

export type AnswerPiece = { readonly kind: 'text'; readonly text: string } | CodePiece

export interface CodePiece {
  readonly kind: 'code'
  readonly lang: string
  readonly code: string
  readonly isOpen: boolean // its end has not come: the condition of a DELETE may be missing
}

// The opening line holds nothing but the language.
const OPENING = /```(\w*)\s*\n/g
const CLOSING = '```'

export function parseFences(answer: string): readonly AnswerPiece[] {
  const pieces: AnswerPiece[] = []
  let end = 0
  const addText = (text: string) => text && pieces.push({ kind: 'text', text })
  for (const { index, 0: opening, 1: lang = '' } of answer.matchAll(OPENING)) {
    if (index < end) continue // it closes the one before
    addText(answer.slice(end, index))
    const start = index + opening.length
    const close = answer.indexOf(CLOSING, start)
    const isOpen = close < 0
    pieces.push({
      kind: 'code',
      lang,
      code: answer.slice(start, isOpen ? undefined : close),
      isOpen,
    })
    end = isOpen ? answer.length : close + CLOSING.length
  }
  addText(answer.slice(end))
  return pieces
}
