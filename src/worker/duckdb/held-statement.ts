// Which statement does an EXPLAIN or a PREPARE hold? What it may not do by itself it may not do there.

import { SqlPieces } from '../../shared/sql/sql-pieces'
import { codeStart, sqlReading } from '../../shared/sql/sql-reading'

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
  const pieces = new SqlPieces(sql, reading, start)
  let depth = 0
  while (pieces.next()) {
    const char = sql[pieces.start]
    if (char === '(') depth++
    if (char === ')') depth--
    if (depth <= 0) return pieces.end
  }
  return sql.length
}
