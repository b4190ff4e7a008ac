// Is this text a single SQL expression? Behind its end, a statement could go on with others.

import { DdlError } from '../../../shared/sql/postgres-names'
import { SqlPieces } from '../../../shared/sql/sql-pieces'
import { sqlReading, startsEscapeString } from '../../../shared/sql/sql-reading'

/** Returns the trimmed expression, or throws a `DdlError` whose message begins with `what`. */
export function checkExpression(text: string, what = 'Expression'): string {
  const sql = text.trim()
  const refusal = (reason: string) => new DdlError(`${what} ${reason}`)
  if (sql === '') throw refusal('is empty')
  if (sql.includes('\0')) throw refusal('contains a NUL character')

  const open: string[] = [] // the brackets that are still open
  // Asked each time, as a session may take a backslash for an escape.
  const pieces = new SqlPieces(sql, { ...sqlReading('postgres'), backquotedNames: false })
  while (pieces.next()) {
    const { kind, start, end } = pieces
    const char = sql[start]!
    if (kind === 'comment') throw refusal('must not contain comments')
    if (kind === 'quoted') {
      if (pieces.isOpen) throw refusal(UNCLOSED[char] ?? UNCLOSED["'"]!)
      if (startsEscapeString(sql, start) && ESCAPED_QUOTE.test(sql.slice(start, end))) {
        throw refusal(UNCLOSED["'"]!)
      }
    } else if (kind === 'other') {
      if (char === ';') throw refusal('must be a single expression (no ";")')
      if (char === ',' && open.length === 0) {
        throw refusal('must be a single expression (no "," outside brackets)')
      }
      if (char === '(' || char === '[') open.push(char)
      if ((char === ')' && open.pop() !== '(') || (char === ']' && open.pop() !== '[')) {
        throw refusal(UNBALANCED)
      }
    }
  }
  if (open.length > 0) throw refusal(UNBALANCED)
  return sql
}

const UNBALANCED = 'has unbalanced parentheses'
const UNCLOSED: Readonly<Record<string, string>> = {
  "'": 'has an unclosed string',
  '"': 'has an unclosed quote',
  $: 'has an unclosed $-quoted string',
}

// Finds \' in E'…'. Other code that reads the statement takes this quote for the end of the string, as it is
// in all other strings, so the user has to double the quote instead.
const ESCAPED_QUOTE = /(^|[^\\])(\\\\)*\\'/
