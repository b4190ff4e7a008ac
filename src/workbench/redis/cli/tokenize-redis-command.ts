// Which words does a typed line hold? Quotes and escapes work as in the command line of the server itself.

// Each text matches in one way only. With a second way, a quote that is left open would take for ever.
const PIECE =
  /(?<blank>\s+)|"(?<double>[^"\\]*(?:\\[^][^"\\]*)*)"|'(?<single>[^'\\]*(?:\\(?:'|(?!'))[^'\\]*)*)'|(?<plain>[^\s"']+)/y

/** Null when a quote is left open. Pieces that touch are one word. */
export function tokenizeRedisCommand(line: string): string[] | null {
  const words: string[] = []
  let isInWord = false
  PIECE.lastIndex = 0
  while (PIECE.lastIndex < line.length) {
    const piece = PIECE.exec(line)?.groups
    if (!piece) return null
    const { blank, double, single, plain = '' } = piece
    if (blank === undefined) {
      const text =
        double === undefined ? (single?.replaceAll("\\'", "'") ?? plain) : plainText(double)
      if (isInWord) words[words.length - 1] += text
      else words.push(text)
    }
    isInWord = blank === undefined
  }
  return words
}

function plainText(escaped: string): string {
  return escaped.replace(/\\(?:x([\da-fA-F]{2})|([^]))/g, (_, code?: string, character = '') =>
    code === undefined
      ? (CONTROL_CHARACTERS.get(character) ?? character)
      : String.fromCharCode(Number.parseInt(code, 16)),
  )
}

const CONTROL_CHARACTERS = new Map([
  ['n', '\n'],
  ['r', '\r'],
  ['t', '\t'],
  ['b', '\b'],
  ['a', '\u0007'],
])
