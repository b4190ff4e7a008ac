// Which columns does an UPDATE set? The others identify each row before and after it.

import { findTop } from './parse-dml'
import { tokenize } from './tokenize'
import type { DmlToken } from './tokenize'

/** The names as PostgreSQL stores them; undefined when the statement cannot be read. */
export function updatedColumns(sql: string): ReadonlySet<string> | undefined {
  const tokens = tokenize(sql) ?? []
  const set = findTop(tokens, 0, 'set')
  if (set < 0) return undefined
  const names = new Set<string>()
  let isTarget = true // the tokens before the sign of equality name what is set
  let brackets = 0
  for (const token of tokens.slice(set + 1)) {
    if (token.depth === 0) {
      if (token.type === 'word' && ENDS.has(token.lower)) break
      if (token.text === '[') brackets++
      else if (token.text === ']') brackets--
      else if (token.text === ',' && brackets === 0) isTarget = true
      else if (token.text === '=' && brackets === 0) isTarget = false
    }
    const name = isTarget && brackets === 0 ? nameOf(token) : undefined
    if (name !== undefined) names.add(name)
  }
  return names
}

const ENDS = new Set(['where', 'from', 'returning'])

/** Of `point.x` both words count, which at worst leaves one column less to compare. */
function nameOf({ type, text, lower }: DmlToken): string | undefined {
  if (type === 'qident') return text.slice(1, -1).replaceAll('""', '"')
  return type === 'word' ? lower : undefined
}
