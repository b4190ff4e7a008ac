/** A condition for an SQL text: whether the schema is one of users. */
export function ofUsers(schema: string): string {
  return `${schema} NOT IN ('pg_catalog', 'information_schema', 'pg_toast')`
}
