// A JSON text laid out anew without being taken apart, which would change the digits of its numbers.

export function isJson(text: string): boolean {
  try {
    JSON.parse(text)
    return true
  } catch {
    return false
  }
}

/**
 * With each member on a line of its own. Only the blanks between the parts change: names that come twice,
 * their order and the way in which letters are escaped stay as someone stored them.
 */
export function prettyJson(text: string): string | undefined {
  if (!isJson(text)) return undefined
  const written: string[] = []
  let lineBreak = '\n'
  let before = ''
  for (const token of tokensOf(text)) {
    const isFirst = before === '{' || before === '['
    if (token === '}' || token === ']') {
      lineBreak = lineBreak.slice(0, -2)
      if (!isFirst) written.push(lineBreak)
    } else if (isFirst || before === ',') written.push(lineBreak)
    written.push(token === ':' ? ': ' : token)
    if (token === '{' || token === '[') lineBreak += '  '
    before = token
  }
  return written.join('')
}

export function minifyJson(text: string): string | undefined {
  return isJson(text) ? tokensOf(text).join('') : undefined
}

function tokensOf(json: string): string[] {
  return json.match(/"[^"\\]*(?:\\.[^"\\]*)*"|[[\]{},:]|[^\s"[\]{},:]+/g) ?? []
}
