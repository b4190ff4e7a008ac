// Which commands does a typed or pasted text hold? One a line, with quotes and escapes as in the command line of the
// server itself: a line break within quotes belongs to its word.

import { encodeKey } from '../../../shared/redis/wire-key'

// Each text matches in one way only. With a second way, a quote that is left open would take for ever.
const PIECE =
  /(?<blank>\s+)|"(?<double>[^"\\]*(?:\\[^][^"\\]*)*)"|'(?<single>[^'\\]*(?:\\(?:'|(?!'))[^'\\]*)*)'|(?<plain>[^\s"']+)/y

export interface TypedCommand {
  readonly line: string // as typed
  readonly words: readonly string[] // bytes that are no text have the wire form of such a key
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
    const line = text.slice(lineStart, end).trim()
    if (words.length > 0) commands.push({ line, words: words.map(wireWord) })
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
  return escaped.replace(/\\(?:x([\da-fA-F]{2})|([^]))/g, (_, code?: string, character = '') => {
    if (code === undefined) return CONTROL_CHARACTERS.get(character) ?? character
    const byte = Number.parseInt(code, 16)
    return String.fromCharCode(byte < 0x80 ? byte : LONE_SURROGATES + byte)
  })
}

// Stand for single bytes until their word is whole, since only then it shows whether they make a character. No typed
// text holds such halves of a character.
const LONE_SURROGATES = 0xdc00
const SINGLE_BYTE = /([\udc80-\udcff])/u

function wireWord(word: string): string {
  if (!word.startsWith('\0') && !SINGLE_BYTE.test(word)) return word
  const encoder = new TextEncoder()
  const bytes = word
    .split(SINGLE_BYTE)
    .flatMap((part, index) =>
      index % 2 === 1 ? part.charCodeAt(0) - LONE_SURROGATES : [...encoder.encode(part)],
    )
  return encodeKey(Uint8Array.from(bytes))
}

const CONTROL_CHARACTERS = new Map([
  ['n', '\n'],
  ['r', '\r'],
  ['t', '\t'],
  ['b', '\b'],
  ['a', '\u0007'],
])
