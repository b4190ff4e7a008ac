/**
 * A condition for an SQL text: whether the schema is one of users. Those of temporary tables are not: only the
 * session that made such a table can mend it, and it is gone with that session.
 */
export function ofUsers(schema: string): string {
  return `${schema} NOT IN ('pg_catalog', 'information_schema', 'pg_toast') AND ${schema} !~ '^pg_temp_'`
}
