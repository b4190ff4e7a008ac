// Ketrel writes the parameters of its own SQL as $1, $2, … for every engine. MySQL and SQLite want
// question marks, and ClickHouse gets the values themselves: this translates for them.

import { spanEnd, sqlReading, type SqlReading } from '../sql/sql-reading'

export interface PlaceholderOptions {
  readonly reading?: SqlReading // tells where comments and quoted texts end
  readonly backslashEscapes?: boolean // without a `reading`: one inside '…' and "…" escapes the next character
  readonly inline?: (value: unknown) => string // writes the value into the SQL in place of a ?
}

export interface TranslatedSql {
  readonly sql: string
  readonly params: unknown[] // one for each question mark; empty when the values were written inline
}

const plain: SqlReading = { ...sqlReading('sqlite'), bracketedNames: false }
const withBackslashes: SqlReading = { ...plain, backslashes: '\'"' }

export function translatePlaceholders(
  statement: string,
  params: readonly unknown[] = [],
  { backslashEscapes, reading, inline }: PlaceholderOptions = {},
): TranslatedSql {
  if (!/\$\d/.test(statement)) return { sql: statement, params: [] }
  const rules = reading ?? (backslashEscapes ? withBackslashes : plain)
  const used: unknown[] = []
  const pieces: string[] = []
  let copied = 0
  const next = /['"`‘“#/-]|\$\d+|\$/g
  for (let found = next.exec(statement); found; found = next.exec(statement)) {
    const [token] = found
    const isPartOfName = token.startsWith('$') && /[\w$]/.test(statement[found.index - 1] ?? '')
    if (isPartOfName) continue
    if (!/\d/.test(token)) {
      const end = spanEnd(statement, found.index, rules)
      next.lastIndex = end < 0 ? statement.length : Math.max(end, next.lastIndex)
      continue
    }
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
