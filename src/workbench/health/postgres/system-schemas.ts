/**
 * An SQL condition: whether the schema belongs to users. Those of temporary tables are left out: only the
 * session that created such a table can fix it, and the table goes with that session.
 */
export function ofUsers(schema: string): string {
  return `${schema} NOT IN ('pg_catalog', 'information_schema', 'pg_toast') AND ${schema} !~ '^pg_temp_'`
}
