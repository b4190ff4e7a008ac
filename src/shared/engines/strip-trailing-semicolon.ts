/** The statement without surrounding white space and without its one closing semicolon. */
export function stripTrailingSemicolon(statement: string): string {
  const trimmed = statement.trim()
  return trimmed.endsWith(';') ? trimmed.slice(0, -1) : trimmed
}
