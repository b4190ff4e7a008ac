// Splits a statement that is still being written into words, names and signs. Quotes and comments may be
// unclosed.

import { SqlPieces } from '../../../shared/sql/sql-pieces'
import { isDigit, sqlReading } from '../../../shared/sql/sql-reading'

export interface SqlToken {
  readonly kind: 'word' | 'name' | 'value' | 'sign' | 'comment'
  readonly text: string // of a quoted name: without its quotes
  readonly name?: string // the name that the server reads, where it differs from the text
  readonly start: number
  readonly end: number
  readonly isOpen: boolean // a comment or a string that never ends
}

export function readTokens(sql: string, engine: string | null | undefined): SqlToken[] {
  const foldsCase = engine === 'postgres' // the other engines ignore case, or keep it
  const tokens: SqlToken[] = []
  const pieces = new SqlPieces(sql, sqlReading(engine))
  while (pieces.nextBehindBlanks()) {
    const { start, end, isOpen } = pieces
    switch (pieces.kind) {
      case 'comment': {
        const isLine = sql[start] !== '/'
        const goesOn = isLine && end === sql.length && !sql.endsWith('\n')
        tokens.push({ kind: 'comment', text: '', start, end, isOpen: isOpen || goesOn })
        break
      }
      case 'quoted': {
        const isName = (engine === 'mysql' ? '`' : '"`[').includes(sql[start]!)
        const text = isName ? unquoted(sql.slice(start, end), isOpen) : ''
        tokens.push({ kind: isName ? 'name' : 'value', text, start, end, isOpen })
        break
      }
      case 'word': {
        const text = sql.slice(start, end)
        const name = foldsCase ? { name: text.toLowerCase() } : undefined
        tokens.push({ kind: 'word', text, ...name, start, end, isOpen })
        break
      }
      case 'other': {
        const isNumber = isDigit(sql.charCodeAt(start))
        if (isNumber) while (/[\w.]/.test(sql[pieces.end] ?? '')) pieces.end++
        const text = sql.slice(start, pieces.end)
        tokens.push({ kind: isNumber ? 'value' : 'sign', text, start, end: pieces.end, isOpen })
      }
    }
  }
  return tokens
}

function unquoted(text: string, isOpen: boolean): string {
  const quote = text[0]!
  const inner = text.slice(1, isOpen ? undefined : -1)
  return quote === '[' ? inner : inner.replaceAll(quote + quote, quote)
}
