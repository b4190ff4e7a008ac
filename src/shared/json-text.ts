// A JSON text laid out anew without being taken apart, which would change the digits of its numbers.

export function isJson(text: string): boolean {
  try {
    JSON.parse(text)
    return true
  } catch {
    return false
  }
}

// Thousands of brackets in each other would otherwise make some kilobytes of text a hundred megabytes.
const DEEPEST_INDENT = 100

/**
 * With each member on a line of its own. Only the blanks between the parts change: names that come twice,
 * their order and the way in which letters are escaped stay as someone stored them.
 */
export function prettyJson(text: string): string | undefined {
  return isJson(text) ? [...layOutJson(text)].join('\n') : undefined
}

/** The same in blocks of so many lines, each of them written when it is asked for. The text is not checked. */
export function* layOutJson(json: string, linesOfBlock = Infinity): Generator<string> {
  let written: string[] = []
  let lines = 1
  let depth = 0
  let before = ''
  for (const [token] of json.matchAll(TOKEN)) {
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

export function minifyJson(text: string): string | undefined {
  return isJson(text) ? jsonTokens(text).join('') : undefined
}

/** Of a valid text: strings, numbers and names as they are written, and the brackets, commas and colons. */
export function jsonTokens(json: string): string[] {
  return json.match(TOKEN) ?? []
}

const TOKEN = /"[^"\\]*(?:\\.[^"\\]*)*"?|[[\]{},:]|[^\s"[\]{},:]+/g
