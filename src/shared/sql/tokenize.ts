// The tokens of one PostgreSQL statement, for finding its few keywords and names. The text is only ever
// cut between tokens, so they end exactly where the server ends them.

import {
  isComment,
  isDigit,
  isSpace,
  isWordStart,
  spanEnd,
  sqlReading,
  wordEnd,
} from './sql-reading'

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
  const reading = sqlReading('postgres')
  const tokens: DmlToken[] = []
  let depth = 0
  let i = 0
  while (i < sql.length) {
    const code = sql.charCodeAt(i)
    if (isSpace(code)) {
      i++
      continue
    }
    const char = sql[i]!
    const end = char === '`' ? i : spanEnd(sql, i, reading)
    if (end < 0) return null
    if (end > i) {
      if (!isComment(sql, i)) add(char === '"' ? 'qident' : 'string', end)
      i = end
    } else if (isWordStart(code)) i = add('word', wordEnd(sql, i))
    else if (char === '$') i = add('other', digitsEnd(sql, i + 1))
    else if (isDigit(code)) i = add('other', numberEnd(sql, i))
    else {
      if (char === ')' && --depth < 0) return null
      i = add('punct', i + 1)
      if (char === '(') depth++
    }
  }
  return depth === 0 ? tokens : null

  function add(type: DmlToken['type'], end: number): number {
    const text = sql.slice(i, end)
    const lower = type === 'word' ? text.toLowerCase() : text
    tokens.push({ type, text, lower, start: i, end, depth })
    return end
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
