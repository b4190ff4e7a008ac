import { SqlPieces } from '../../../shared/sql/sql-pieces'
import { sqlReading } from '../../../shared/sql/sql-reading'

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
  const pieces = new SqlPieces(sql, sqlReading('postgres'))
  let shown = ''
  while (pieces.next()) {
    const { kind, start, end } = pieces
    if (kind === 'comment') shown += '•••'
    else if (kind === 'quoted' && sql[start] !== '"') shown += "'•••'"
    else shown += sql.slice(start, end)
  }
  return shown
}
