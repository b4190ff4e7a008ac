// Redacts the secrets of a statement that a model may change. Each becomes a mark of its own, which
// the model's answer has to hold where the secret belongs.

import type { SchemaColumn } from '../schema/schema-info'
import { redactComparedValues } from './redact-compared-values'
import { redactUnnamedPasswords, passwordTables } from './redact-unnamed-passwords'
import { redactSqlSecrets } from './redact-error-text'
import { SECRET_TO_FILL_IN } from './secret-to-fill-in'

export interface RestorableText {
  readonly text: string
  /** Redacts the same secrets in another text about the statement. */
  redactIn(text: string): string
  /** The answer's statement with the secrets in it, and whether it has all of them. */
  restore(sql: string): { readonly sql: string; readonly isWhole: boolean }
}

const MARK = /^'?(\*{3}FILL-IN-\d+\*{3})'?$/
const SHORTEST_SECRET = 4 // a shorter one would be found in every other word

/** The columns of the schema show which value of an INSERT without names is a password. */
export function redactToRestore(
  statement: string,
  columns: readonly SchemaColumn[] = [],
): RestorableText {
  const secrets: { readonly mark: string; readonly written: string }[] = []
  const hide = (written: string) => {
    const known = MARK.exec(written)?.[1]
    if (known) return known
    const mark = SECRET_TO_FILL_IN.replace('IN', `IN-${secrets.length + 1}`)
    secrets.push({ mark, written })
    return mark
  }
  const named = redactUnnamedPasswords(statement, passwordTables(columns), hide)
  const text = redactComparedValues(redactSqlSecrets(named, hide), hide)

  return {
    text,
    redactIn(other) {
      const values = secrets.map(({ written }) => unquoted(written))
      return values
        .filter((value) => value.length >= SHORTEST_SECRET)
        .reduce((hidden, value) => hidden.replaceAll(value, '***'), other)
    },
    restore(sql) {
      let isWhole = true
      // In reverse order, since a secret may hold the mark of an earlier one.
      for (const { mark, written } of secrets.toReversed()) {
        const quote = quoteAround(mark, text)
        const quoted = quote + mark + quote
        isWhole &&= sql.includes(quoted) || !text.includes(mark)
        sql = sql.replaceAll(quoted, () => written)
      }
      return { sql, isWhole }
    },
  }
}

function unquoted(literal: string): string {
  const start = literal.search(/['"$]/)
  if (start < 0 || start > 1) return literal
  const text = literal.slice(start)
  const isQuote = (character: string | undefined) => /^['"$]$/.test(character ?? '')
  let quotes = 0
  while (2 * quotes < text.length && isQuote(text[quotes]) && isQuote(text.at(-1 - quotes)))
    quotes++
  return text.slice(quotes, text.length - quotes)
}

/** Returns the quotes around a mark in the text. They are replaced with it, as the secret has quotes of its own. */
function quoteAround(mark: string, text: string): string {
  const [before = '', after = ''] = text.split(mark, 2)
  const quote = /(?:''|\\?['"])$/.exec(before)?.[0] ?? ''
  return after.startsWith(quote) ? quote : ''
}
