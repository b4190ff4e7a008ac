// The finished code blocks of an answer. One that was never closed may lack the end of its statement.

export interface CodeBlock {
  readonly lang: string // in lower case, or empty
  readonly code: string
}

const BLOCK = /```([\w+-]*)[^\n]*\n([^]*?)```/g

export function codeBlocks(answer: string): CodeBlock[] {
  return [...answer.matchAll(BLOCK)].map(([, lang = '', code = '']) => ({
    lang: lang.toLowerCase(),
    code,
  }))
}

/** What the model said around them. */
export function withoutCodeBlocks(answer: string): string {
  return answer
    .replace(BLOCK, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}
