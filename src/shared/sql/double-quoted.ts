// A name between quotation marks, as standard SQL writes it: PostgreSQL, SQLite and DuckDB keep its capitals
// and take no keyword out of it.

export function doubleQuoted(name: string): string {
  return `"${name.replaceAll('"', '""')}"`
}
