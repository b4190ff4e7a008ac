/** The statement that shows its plan. What the server tracks has placeholders in place of values. */
export function explainSql(query: string): string {
  const statement = query.trim().replace(/(?<![;\s])[;\s]+$/, '')
  if (!/\$\d/.test(statement)) return `EXPLAIN ${statement};`
  return (
    '-- Normalised by pg_stat_statements; GENERIC_PLAN needs PostgreSQL 16+.\n' +
    `EXPLAIN (GENERIC_PLAN) ${statement};`
  )
}
