// Reads the major version from what a program or a server reports, such as "psql (PostgreSQL) 16.2".

/**
 * Before version 10, PostgreSQL's major versions had two parts, such as 9.6. Returns null for a text without a number.
 */
export function parseToolMajor(text: string): number | null {
  const found = /(?<!\d)\d+\.\d+/.exec(text) ?? /\d+/.exec(text)
  if (!found) return null
  const major = parseFloat(found[0])
  return major >= 10 ? Math.trunc(major) : major
}
