/** A statement for a list, where line breaks and indents would be in the way. */
export function oneLine(sql: string): string {
  return sql.replace(/\s+/g, ' ').trim()
}
