// Where does a text stop being JSON? The browser's own parser reports it in words that change with its version,
// and without a line.

export interface JsonFault {
  readonly at: number
  readonly message: string
}

export type JsonCheck =
  { readonly ok: true; readonly value: unknown } | { readonly ok: false; readonly error: string }

export function parseJson(text: string): JsonCheck {
  try {
    return { ok: true, value: JSON.parse(text) }
  } catch (refusal) {
    const fault = locateJsonError(text)
    if (!fault) return { ok: false, error: (refusal as Error).message }
    const before = text.slice(0, fault.at).split('\n')
    const place = `line ${before.length}, column ${before.at(-1)!.length + 1}`
    return { ok: false, error: `${fault.message} (${place})` }
  }
}

/** Returns the first fault; undefined when this reader finds none. */
export function locateJsonError(text: string): JsonFault | undefined {
  const open: ('{' | '[')[] = []
  let at = 0

  for (;;) {
    const fault = readValueStart()
    if (fault) return fault
    const after = readValueEnd()
    if (after !== 'next') return after
  }

  /** Reads on to the end of the next value that has no members. */
  function readValueStart(): JsonFault | undefined {
    for (;;) {
      skipSpace()
      const char = text[at]
      if (char === '"') return readString()
      if (char !== '{' && char !== '[') {
        SCALAR.lastIndex = at
        const scalar = SCALAR.exec(text)?.[0]
        if (scalar === undefined) return unexpected('Unexpected token')
        at += scalar.length
        return undefined
      }
      at++
      skipSpace()
      if (text[at] === CLOSING[char]) {
        at++
        return undefined
      }
      open.push(char)
      const fault = char === '{' ? readKey() : undefined
      if (fault) return fault
    }
  }

  /** Closes the lists and objects that end here. Returns 'next' if another value follows, undefined at the end. */
  function readValueEnd(): JsonFault | 'next' | undefined {
    for (;;) {
      skipSpace()
      const container = open.at(-1)
      if (container === undefined) {
        if (at >= text.length) return undefined
        return { at, message: `Unexpected token '${text[at]}' after the JSON value` }
      }
      if (text[at] === ',') {
        at++
        return (container === '{' ? readKey() : undefined) ?? 'next'
      }
      const closing = CLOSING[container]
      if (text[at] !== closing) return unexpected(`Expected ',' or '${closing}' but found`)
      at++
      open.pop()
    }
  }

  function readKey(): JsonFault | undefined {
    skipSpace()
    if (text[at] !== '"') return unexpected('Expected a string key but found')
    const fault = readString()
    if (fault) return fault
    skipSpace()
    if (text[at] !== ':') return unexpected("Expected ':' but found")
    at++
    return undefined
  }

  function readString(): JsonFault | undefined {
    for (at++; at < text.length; at++) {
      const char = text[at]!
      if (char === '"') {
        at++
        return undefined
      }
      if (char < ' ') return { at, message: 'Bad control character in string' }
      if (char === '\\' && !'"\\/bfnrtu'.includes(text[++at] ?? ' ')) {
        return { at, message: 'Bad escaped character' }
      }
    }
    return { at: text.length, message: 'Unterminated string' }
  }

  function skipSpace(): void {
    while (/[ \t\r\n]/.test(text[at] ?? '')) at++
  }

  function unexpected(message: string): JsonFault {
    return at >= text.length
      ? { at: text.length, message: 'Unexpected end of JSON' }
      : { at, message: `${message} '${text[at]}'` }
  }
}

const CLOSING = { '{': '}', '[': ']' } as const
const SCALAR = /true|false|null|-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?/y
