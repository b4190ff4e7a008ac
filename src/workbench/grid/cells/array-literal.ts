// One-dimensional arrays as PostgreSQL writes them: {1,NULL,"a b"}. The elements stay texts.

export type ArrayReading =
  | { readonly ok: true; readonly elements: (string | null)[] }
  | { readonly ok: false; readonly reason: string }

/**
 * Reads one element per turn of the loop. Each turn ends with `at` on the comma after the element,
 * and the loop's own step moves past it. For {1,"b"} the first turn stops at index 1, and the
 * second starts on the quote at 2.
 */
export function parsePgArray(text: string): ArrayReading {
  const literal = text.trim()
  if (literal.startsWith('[')) return refused('arrays with explicit bounds')
  if (!literal.startsWith('{') || !literal.endsWith('}')) {
    return refused('not an array literal')
  }
  const inner = literal.slice(1, -1)
  const elements: (string | null)[] = []
  // Without this, {} would be read as one empty element.
  if (inner.trim() === '') return { ok: true, elements }

  for (let at = 0; ; at++) {
    at = skipBlanks(inner, at)
    if (inner[at] === '{') return refused('multi-dimensional arrays')
    const isQuoted = inner[at] === '"'
    const start = isQuoted ? at + 1 : at
    const end = endOf(inner, start, isQuoted ? '"' : ',')
    const written = inner.slice(start, end)
    if (isQuoted) {
      if (end >= inner.length) return refused('unterminated quote')
      elements.push(unescaped(written))
      at = skipBlanks(inner, end + 1)
    } else {
      if (/[{}]/.test(written)) return refused('unexpected brace')
      const element = written.trim()
      // The word is compared before escapes are resolved and only for unquoted elements, so "NULL"
      // in quotes stays a text.
      elements.push(/^null$/i.test(element) ? null : unescaped(element))
      at = end
    }
    if (at >= inner.length) return { ok: true, elements }
    if (inner[at] !== ',') return refused('unexpected character')
    // A comma in the last place has no element after it: in {a,} it stands at index 1 of two
    // characters.
    if (at === inner.length - 1) return refused('trailing comma')
  }
}

export function formatPgArray(elements: readonly (string | null)[]): string {
  const written = elements.map((element) =>
    element === null ? 'NULL' : quoteArrayElement(element),
  )
  return `{${written.join(',')}}`
}

/**
 * Quotes whatever the parser would otherwise split, trim, refuse or take for NULL. Inside the
 * quotes, x"y becomes x\"y.
 */
export function quoteArrayElement(text: string): string {
  const isPlain = text !== '' && !/^null$/i.test(text) && !/[{}",\\\s]/.test(text)
  return isPlain ? text : `"${text.replace(/["\\]/g, '\\$&')}"`
}

function refused(reason: string): ArrayReading {
  return { ok: false, reason }
}

function skipBlanks(text: string, from: number): number {
  let at = from
  while (text[at] === ' ' || text[at] === '\t') at++
  return at
}

/** Returns the place of the next `mark` without a backslash in front, or the text's length when there is none. */
function endOf(text: string, from: number, mark: string): number {
  // A backslash skips the character after it as well. One at the very end steps too far: for a\
  // the place goes 0, 1, 3 and is cut back to 2.
  let at = from
  while (at < text.length && text[at] !== mark) at += text[at] === '\\' ? 2 : 1
  return Math.min(at, text.length)
}

/**
 * Each backslash is consumed with its character, so two of them give one. The s flag lets the dot
 * match an escaped line break too.
 */
function unescaped(text: string): string {
  return text.replace(/\\(.)/gs, '$1')
}
