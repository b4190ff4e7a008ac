// Which statement does an EXPLAIN or a PREPARE hold? What it may not do by itself it may not do there.

import { codeStart, isWordStart, spanEnd, sqlReading, wordEnd } from '../../shared/sql/sql-reading'

const reading = sqlReading('duckdb')
const startsQuery =
  /^\(\s*(?:\(|(?:select|with|from|values|table|describe|show|summarize|pivot|unpivot)\b)/i

/** Undefined when it cannot be told. */
export function heldStatement(sql: string): string | undefined {
  const head = nextToken(sql)
  switch (head.token.toLowerCase()) {
    case 'explain': {
      let { rest } = head
      for (;;) {
        const option = nextToken(rest)
        const isOption =
          /^analy[sz]e$/i.test(option.token) ||
          (option.token.startsWith('(') && !startsQuery.test(option.token))
        if (!isOption) return rest
        rest = option.rest
      }
    }
    case 'prepare': {
      const name = nextToken(head.rest)
      let next = nextToken(name.rest)
      if (next.token.startsWith('(')) next = nextToken(next.rest) // the types of its parameters
      return next.token.toLowerCase() === 'as' ? next.rest : undefined
    }
    default:
      return undefined
  }
}

/** The next word, quoted name or group in parentheses, and what follows it. */
function nextToken(sql: string): { readonly token: string; readonly rest: string } {
  const start = codeStart(sql, 'duckdb')
  const end = tokenEnd(sql, start)
  return { token: sql.slice(start, end), rest: sql.slice(end) }
}

function tokenEnd(sql: string, start: number): number {
  let depth = 0
  let i = start
  while (i < sql.length) {
    const end = spanEnd(sql, i, reading)
    if (end < 0) return sql.length
    if (end > i) i = end
    else if (isWordStart(sql.charCodeAt(i))) i = wordEnd(sql, i)
    else {
      if (sql[i] === '(') depth++
      if (sql[i] === ')') depth--
      i++
    }
    if (depth <= 0) return i
  }
  return sql.length
}
