import {
  isComment,
  isWordStart,
  spanEnd,
  sqlReading,
  wordEnd,
} from '../../../shared/sql/sql-reading'

/**
 * What another session of the server runs, or dots while others may be looking: it may name people and their data.
 */
export function statementLabel(presenting: boolean, sql: string): string {
  return presenting && sql ? '•••' : sql
}

/**
 * Hides the texts and comments in a PostgreSQL statement. The server tells its slow statements without their
 * values, but keeps those of commands such as COPY.
 */
export function withoutTexts(presenting: boolean, sql: string): string {
  if (!presenting) return sql
  const reading = sqlReading('postgres')
  let shown = ''
  let i = 0
  while (i < sql.length) {
    const spanned = spanEnd(sql, i, reading)
    const end = spanned < 0 ? sql.length : spanned // the statement may have been cut
    if (end === i) {
      const next = isWordStart(sql.charCodeAt(i)) ? wordEnd(sql, i) : i + 1
      shown += sql.slice(i, next)
      i = next
      continue
    }
    if (sql[i] === '"') shown += sql.slice(i, end)
    else shown += isComment(sql, i) ? '•••' : "'•••'"
    i = end
  }
  return shown
}
