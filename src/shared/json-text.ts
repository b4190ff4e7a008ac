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
  if (!isJson(text)) return undefined
  const written: string[] = []
  let depth = 0
  let before = ''
  const lineBreak = () => '\n' + '  '.repeat(Math.min(depth, DEEPEST_INDENT))
  for (const token of jsonTokens(text)) {
    const isFirst = before === '{' || before === '['
    if (token === '}' || token === ']') {
      depth--
      if (!isFirst) written.push(lineBreak())
    } else if (isFirst || before === ',') written.push(lineBreak())
    written.push(token === ':' ? ': ' : token)
    if (token === '{' || token === '[') depth++
    before = token
  }
  return written.join('')
}

export function minifyJson(text: string): string | undefined {
  return isJson(text) ? jsonTokens(text).join('') : undefined
}

/** Of a valid text: strings, numbers and names as they are written, and the brackets, commas and colons. */
export function jsonTokens(json: string): string[] {
  return json.match(/"[^"\\]*(?:\\.[^"\\]*)*"?|[[\]{},:]|[^\s"[\]{},:]+/g) ?? []
}
