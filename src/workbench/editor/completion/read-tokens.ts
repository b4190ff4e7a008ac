// Splits a statement that is still being written into words, names and signs. Quotes and comments may be
// unclosed.

import {
  isComment,
  isDigit,
  isSpace,
  isWordStart,
  spanEnd,
  sqlReading,
  wordEnd,
} from '../../../shared/sql/sql-reading'

export interface SqlToken {
  readonly kind: 'word' | 'name' | 'value' | 'sign' | 'comment'
  readonly text: string // of a quoted name: without its quotes
  readonly name?: string // the name that the server reads, where it differs from the text
  readonly start: number
  readonly end: number
  readonly isOpen: boolean // a comment or a string that never ends
}

export function readTokens(sql: string, engine: string | null | undefined): SqlToken[] {
  const reading = sqlReading(engine)
  const foldsCase = engine === 'postgres' // the other engines ignore case, or keep it
  const tokens: SqlToken[] = []
  let i = 0
  while (i < sql.length) {
    const code = sql.charCodeAt(i)
    if (isSpace(code)) {
      i++
      continue
    }
    const spanned = spanEnd(sql, i, reading)
    if (spanned !== i) {
      const end = spanned < 0 ? sql.length : spanned
      const kind = spanKind(sql, i)
      const isLine = kind === 'comment' && sql[i] !== '/'
      const text = kind === 'name' ? unquoted(sql.slice(i, end), spanned < 0) : ''
      const isOpen = spanned < 0 || (isLine && end === sql.length && !sql.endsWith('\n'))
      tokens.push({ kind, text, start: i, end, isOpen })
      i = end
      continue
    }
    let end = i + 1
    if (isWordStart(code)) end = wordEnd(sql, i)
    else if (isDigit(code)) while (/[\w.]/.test(sql[end] ?? '')) end++
    const kind = isWordStart(code) ? 'word' : isDigit(code) ? 'value' : 'sign'
    const text = sql.slice(i, end)
    const name = foldsCase && kind === 'word' ? { name: text.toLowerCase() } : undefined
    tokens.push({ kind, text, ...name, start: i, end, isOpen: false })
    i = end
  }
  return tokens

  function spanKind(text: string, start: number): SqlToken['kind'] {
    if (isComment(text, start)) return 'comment'
    if (text[start] === '"') return engine === 'mysql' ? 'value' : 'name'
    return text[start] === '`' || text[start] === '[' ? 'name' : 'value'
  }
}

function unquoted(text: string, isOpen: boolean): string {
  const quote = text[0]!
  const inner = text.slice(1, isOpen ? undefined : -1)
  return quote === '[' ? inner : inner.replaceAll(quote + quote, quote)
}
