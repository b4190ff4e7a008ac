import { splitSqlStatements } from '../shared/sql/split-statements'

/** The text's one statement, without its semicolon; refuses any other number of them. */
export function onlyStatement(sql: string, engine: string, refusal: string): string {
  const [statement, ...more] = splitSqlStatements(sql, engine)
  if (statement === undefined || more.length > 0) throw new Error(refusal)
  return statement
}
