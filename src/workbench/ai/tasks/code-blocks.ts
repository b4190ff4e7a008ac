// The finished code blocks of an answer. One that was never closed may lack the end of its statement.

export interface CodeBlock {
  readonly lang: string // in lower case, or empty
  readonly code: string
}

export function codeBlocks(answer: string): CodeBlock[] {
  return blockPlaces(answer).map(({ start, codeStart, codeEnd }) => ({
    lang: /^[\w+-]*/.exec(answer.slice(start + FENCE.length, codeStart))![0].toLowerCase(),
    code: answer.slice(codeStart, codeEnd),
  }))
}

export function withoutCodeBlocks(answer: string): string {
  let end = 0
  const around = blockPlaces(answer).map(({ start, codeEnd }) => {
    const text = answer.slice(end, start)
    end = codeEnd + FENCE.length
    return text
  })
  return [...around, answer.slice(end)]
    .join('')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

const FENCE = '```'

interface BlockPlace {
  readonly start: number // of the opening fence
  readonly codeStart: number
  readonly codeEnd: number
}

function blockPlaces(answer: string): BlockPlace[] {
  const places: BlockPlace[] = []
  for (let from = 0; ;) {
    const start = answer.indexOf(FENCE, from)
    const lineEnd = start < 0 ? -1 : answer.indexOf('\n', start)
    const codeEnd = lineEnd < 0 ? -1 : answer.indexOf(FENCE, lineEnd)
    if (codeEnd < 0) return places
    places.push({ start, codeStart: lineEnd + 1, codeEnd })
    from = codeEnd + FENCE.length
  }
}
