// Ketrel writes the parameters of its own SQL as $1, $2, … for every engine. MySQL and SQLite want
// question marks, and ClickHouse gets the values themselves: this translates for them.

export interface PlaceholderOptions {
  readonly backslashEscapes?: boolean // a backslash inside '…' and "…" escapes the next character
  readonly inline?: (value: unknown) => string // writes the value into the SQL in place of a ?
}

export interface TranslatedSql {
  readonly sql: string
  readonly params: unknown[] // one for each question mark; empty when the values were written inline
}

export function translatePlaceholders(
  statement: string,
  params: readonly unknown[] = [],
  { backslashEscapes = false, inline }: PlaceholderOptions = {},
): TranslatedSql {
  if (!/\$\d/.test(statement)) return { sql: statement, params: [] }
  const used: unknown[] = []
  const pieces: string[] = []
  let copied = 0
  const next = /['"`]|--|\/\*|\$\d+/g
  for (let found = next.exec(statement); found; found = next.exec(statement)) {
    const [token] = found
    if (!token.startsWith('$')) {
      next.lastIndex = endOfOpaqueText(statement, found.index, token, backslashEscapes)
      continue
    }
    if (found.index > 0 && /[\w$]/.test(statement[found.index - 1]!)) continue // part of a name
    const number = Number(token.slice(1))
    if (number < 1 || number > params.length) {
      throw new Error(`placeholder $${number} has no bound value (${params.length} given)`)
    }
    const value = params[number - 1]
    pieces.push(statement.slice(copied, found.index))
    if (inline) {
      const text = inline(value)
      // a -$1 with the value -5 must not become a --5, which starts a comment.
      if (text.startsWith('-') && statement[found.index - 1] === '-') pieces.push(' ')
      pieces.push(text)
    } else {
      pieces.push('?')
      used.push(value)
    }
    copied = next.lastIndex
  }
  pieces.push(statement.slice(copied))
  return { sql: pieces.join(''), params: used }
}

/** Where the quoted text or comment that `opening` begins at `start` is over. */
function endOfOpaqueText(
  statement: string,
  start: number,
  opening: string,
  backslashEscapes: boolean,
): number {
  if (opening === '--') return endAfter(statement, '\n', start)
  if (opening === '/*') return endAfter(statement, '*/', start + 2)
  const escapes = backslashEscapes && opening !== '`'
  for (let at = start + 1; at < statement.length; at++) {
    if (escapes && statement[at] === '\\') at++
    else if (statement[at] === opening) {
      if (statement[at + 1] !== opening) return at + 1
      at++
    }
  }
  return statement.length
}

function endAfter(statement: string, closing: string, from: number): number {
  const at = statement.indexOf(closing, from)
  return at < 0 ? statement.length : at + closing.length
}
