/** Whether a schema of PostgreSQL belongs to the server, and holds nothing of the user's. */
export function isSystemSchema(name: string): boolean {
  return name.startsWith('pg_') || name === 'information_schema'
}
