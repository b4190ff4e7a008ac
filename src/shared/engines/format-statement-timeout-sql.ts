/** The PostgreSQL statement that sets how long a statement may run; 0 lets it run for ever. */
export function formatStatementTimeoutSql(milliseconds: number): string {
  return `SET statement_timeout = ${Math.max(0, Math.floor(milliseconds))}`
}
