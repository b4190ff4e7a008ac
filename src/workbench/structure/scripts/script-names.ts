// How the scripts that the user copies and runs write names, texts and endings.

import { POSTGRES_DIALECT, type SqlDialect } from '../../../shared/engines/sql-dialect'
import { stripTrailingSemicolon } from '../../../shared/engines/strip-trailing-semicolon'
import { plainIdent } from '../../../shared/sql/postgres-names'

/** PostgreSQL's plain names stay readable. Elsewhere all are quoted: each version reserves more words. */
export function ident(name: string, dialect: SqlDialect = POSTGRES_DIALECT): string {
  return dialect.engine === 'postgres' ? plainIdent(name) : dialect.quoteIdent(name)
}

export function qualified(
  schema: string,
  name: string,
  dialect: SqlDialect = POSTGRES_DIALECT,
): string {
  return dialect.engine === 'postgres'
    ? `${plainIdent(schema)}.${plainIdent(name)}`
    : dialect.qualify(schema, name)
}

/** One line, whatever the text: what follows a line break would be run. */
export function comment(text: string): string {
  return `-- ${text.replace(/[\r\n]+/g, ' ')}`
}

/** With exactly one semicolon, which a comment in the last line would swallow. */
export function finished(statement: string): string {
  const body = stripTrailingSemicolon(statement)
  const lastLine = body.slice(body.lastIndexOf('\n') + 1)
  return lastLine.includes('--') ? `${body}\n;` : `${body};`
}
