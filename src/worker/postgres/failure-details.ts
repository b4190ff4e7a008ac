// PostgreSQL says more about a failure than its message: what it concerns, what may help, and where in the
// statement or in which function it lies. Only the message reaches the user, so the rest is written below it, as
// psql does.

import pg from 'pg'

/** Without `sql`, as when more was sent than the user wrote, the place in the statement is left out. */
export function withFailureDetails(error: unknown, sql?: string): unknown {
  if (!(error instanceof pg.DatabaseError)) return error
  const { message, detail, hint, position, where } = error
  const lines = [
    message,
    detail && `DETAIL: ${detail}`,
    hint && `HINT: ${hint}`,
    sql !== undefined && position && placeInText(sql, Number(position)),
    where && callsIn(where),
  ]
  error.message = lines.filter(Boolean).join('\n')
  return error
}

const MOST_CALLS = 10 // an endless recursion has thousands
const CALL = /^(?:compilation of )?(?:(?:PL\/\w+|SQL) function |PL\/\w+ anonymous code block$)/

/**
 * Returns the functions that were running, the innermost first, each with its line. The statements between them,
 * which the server quotes, are left out, since they may hold values of rows.
 */
function callsIn(where: string): string | undefined {
  const lines = where.split('\n')
  const inEnglish = lines.filter((line) => CALL.test(line))
  const isTranslated = (line: string) => line.includes('PL/') && !/["„“«]/.test(line)
  const calls = inEnglish.length > 0 ? inEnglish : lines.filter(isTranslated)
  return calls.length > 0 ? `CONTEXT: ${calls.slice(0, MOST_CALLS).join('\n')}` : undefined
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
