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
const FENCE = /```(?<lang>\w*)\s*\n(?<code>[^]*?)(?:```|$)/g

export function parseFences(answer: string): readonly AnswerPiece[] {
  const pieces: AnswerPiece[] = []
  let end = 0
  const addText = (text: string) => text && pieces.push({ kind: 'text', text })
  for (const { index, 0: whole, groups } of answer.matchAll(FENCE)) {
    addText(answer.slice(end, index))
    const isOpen = !whole.endsWith('```')
    pieces.push({ kind: 'code', lang: groups!.lang!, code: groups!.code!, isOpen })
    end = index + whole.length
  }
  addText(answer.slice(end))
  return pieces
}
