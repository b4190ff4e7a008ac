/**
 * What another session of the server runs, or dots while others may be looking: it may name people and their data.
 */
export function statementLabel(presenting: boolean, sql: string): string {
  return presenting && sql ? '•••' : sql
}

/**
 * Hides the texts in a statement. The server tells its slow statements without their values, but keeps those of
 * commands such as COPY.
 */
export function withoutTexts(presenting: boolean, sql: string): string {
  return presenting ? sql.replace(/'[^']*(?:''[^']*)*'?/g, "'•••'") : sql
}
