// PostgreSQL says more about a failure than its message: what it concerns, what may help, and where in the
// statement it lies. Only the message reaches the user, so the rest is written below it, as psql does.

import pg from 'pg'

export function withFailureDetails(error: unknown, sql: string): unknown {
  if (!(error instanceof pg.DatabaseError)) return error
  const { message, detail, hint, position } = error
  const lines = [
    message,
    detail && `DETAIL: ${detail}`,
    hint && `HINT: ${hint}`,
    position && placeInText(sql, Number(position)),
  ]
  error.message = lines.filter(Boolean).join('\n')
  return error
}

/**
 * Returns the line and column of a position. The server counts whole characters from 1, while JavaScript
 * counts some as two.
 */
function placeInText(sql: string, position: number): string {
  const lines = Array.from(sql)
    .slice(0, position - 1)
    .join('')
    .split('\n')
  return `LINE ${lines.length}, COLUMN ${(lines.at(-1)?.length ?? 0) + 1}`
}
