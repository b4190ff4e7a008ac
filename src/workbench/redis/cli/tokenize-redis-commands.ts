// Which commands does a typed or pasted text hold? One a line, with quotes and escapes as in the command line of the
// server itself: a line break within quotes belongs to its word.

// Each text matches in one way only. With a second way, a quote that is left open would take for ever.
const PIECE =
  /(?<blank>\s+)|"(?<double>[^"\\]*(?:\\[^][^"\\]*)*)"|'(?<single>[^'\\]*(?:\\(?:'|(?!'))[^'\\]*)*)'|(?<plain>[^\s"']+)/y

export interface TypedCommand {
  readonly line: string // as typed
  readonly words: readonly string[]
}

/**
 * Splits a text into commands. Returns null when a quote is left open: then nobody knows where its command ends.
 * Pieces that touch are one word.
 */
export function tokenizeRedisCommands(text: string): TypedCommand[] | null {
  const commands: TypedCommand[] = []
  let words: string[] = []
  let lineStart = 0
  let isInWord = false
  const endLine = (end: number) => {
    if (words.length > 0) commands.push({ line: text.slice(lineStart, end).trim(), words })
    words = []
    lineStart = end
  }
  PIECE.lastIndex = 0
  while (PIECE.lastIndex < text.length) {
    const start = PIECE.lastIndex
    const piece = PIECE.exec(text)?.groups
    if (!piece) return null
    const { blank, double, single, plain = '' } = piece
    if (blank === undefined) {
      const part =
        double === undefined ? (single?.replaceAll("\\'", "'") ?? plain) : plainText(double)
      if (isInWord) words[words.length - 1] += part
      else words.push(part)
    } else if (/[\n\r]/.test(blank)) endLine(start)
    isInWord = blank === undefined
  }
  endLine(text.length)
  return commands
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
