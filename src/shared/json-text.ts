// Formats a JSON text without converting it to values and back, which would change the digits of its numbers.

export function isJson(text: string): boolean {
  try {
    JSON.parse(text)
    return true
  } catch {
    return false
  }
}

// With thousands of nested brackets, a few kilobytes of text would otherwise become a hundred megabytes.
const DEEPEST_INDENT = 100

/**
 * Puts each member on a line of its own; undefined for a text that is no JSON. Only the blanks between
 * the parts change: duplicate names, their order and the escapes of letters stay as someone stored them.
 */
export function prettyJson(text: string): string | undefined {
  return isJson(text) ? [...layOutJson([text])].join('\n') : undefined
}

/**
 * Does the same in blocks of `linesOfBlock` lines, each written when it is asked for. The
 * text, which may come in pieces, is not checked.
 */
export function* layOutJson(pieces: Iterable<string>, linesOfBlock = Infinity): Generator<string> {
  let written: string[] = []
  let lines = 1
  let depth = 0
  let before = ''
  for (const token of tokensIn(pieces)) {
    const isFirst = before === '{' || before === '['
    const isEnd = token === '}' || token === ']'
    if (isEnd) depth--
    if (isEnd ? !isFirst : isFirst || before === ',') {
      if (lines++ === linesOfBlock) {
        yield written.join('')
        written = []
        lines = 1
      } else written.push('\n')
      written.push('  '.repeat(Math.min(depth, DEEPEST_INDENT)))
    }
    written.push(token === ':' ? ': ' : token)
    if (token === '{' || token === '[') depth++
    before = token
  }
  yield written.join('')
}

/** Splits a text that comes in pieces into tokens. The last token of a piece may go on in the next. */
function* tokensIn(pieces: Iterable<string>): Generator<string> {
  let text = ''
  let enough = 0 // a token of many pieces is read again only when the text has doubled
  for (const piece of pieces) {
    text += piece
    if (text.length < enough) continue
    let last: RegExpExecArray | undefined
    for (const found of text.matchAll(TOKEN)) {
      if (last) yield last[0]
      last = found
    }
    text = last ? text.slice(last.index) : ''
    enough = 2 * text.length
  }
  yield* jsonTokens(text)
}

export function minifyJson(text: string): string | undefined {
  return isJson(text) ? jsonTokens(text).join('') : undefined
}

/** Splits a valid text into its strings, numbers and words as they are written, and the brackets, commas and colons. */
export function jsonTokens(json: string): string[] {
  return json.match(TOKEN) ?? []
}

const TOKEN = /"[^"\\]*(?:\\.[^"\\]*)*\\?"?|[[\]{},:]|[^\s"[\]{},:]+/g
