// The tokens of one PostgreSQL statement, for finding its few keywords and names. The text is only ever
// cut between tokens, so they end exactly where the server ends them.

import { SqlPieces } from './sql-pieces'
import { isDigit, sqlReading } from './sql-reading'

export interface DmlToken {
  readonly type: 'word' | 'qident' | 'string' | 'punct' | 'other'
  readonly text: string
  readonly lower: string // lower-case for a word, else the text itself
  readonly start: number
  readonly end: number
  readonly depth: number // of the parentheses around it; these have the depth outside them
}

/** Null when something never closes. */
export function tokenize(sql: string): DmlToken[] | null {
  const pieces = new SqlPieces(sql, { ...sqlReading('postgres'), backquotedNames: false })
  const tokens: DmlToken[] = []
  let depth = 0
  while (pieces.nextBehindBlanks()) {
    const { kind, start, end } = pieces
    const char = sql[start]!
    if (pieces.isOpen) return null
    if (kind === 'comment') continue
    if (kind === 'word') add('word', end)
    else if (kind === 'quoted') add(char === '"' ? 'qident' : 'string', end)
    else if (char === '$') add('other', digitsEnd(sql, end))
    else if (isDigit(sql.charCodeAt(start))) add('other', numberEnd(sql, start))
    else {
      if (char === ')' && --depth < 0) return null
      add('punct', end)
      if (char === '(') depth++
    }
  }
  return depth === 0 ? tokens : null

  function add(type: DmlToken['type'], end: number): void {
    const { start } = pieces
    const text = sql.slice(start, end)
    const lower = type === 'word' ? text.toLowerCase() : text
    tokens.push({ type, text, lower, start, end, depth })
    pieces.end = end
  }
}

function digitsEnd(sql: string, start: number): number {
  let i = start
  while (isDigit(sql.charCodeAt(i))) i++
  return i
}

function numberEnd(sql: string, start: number): number {
  let i = start
  while (i < sql.length && /[A-Za-z0-9_.]/.test(sql[i]!)) i++
  return i
}
