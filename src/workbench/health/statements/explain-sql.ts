/** The statement that shows its plan. What the server tracks has placeholders in place of values. */
export function explainSql(query: string): string {
  const statement = query.trim().replace(/(?<![;\s])[;\s]+$/, '')
  return `EXPLAIN ${hasPlaceholders(statement) ? '(GENERIC_PLAN) ' : ''}${statement};`
}

/** Only PostgreSQL 16 and later can plan such a statement. */
export function hasPlaceholders(query: string): boolean {
  return /\$\d/.test(query)
}
