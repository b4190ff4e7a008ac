// The major version in what a program or a server says of itself, such as "psql (PostgreSQL) 16.2".

/** Before version 10 the major one had two parts: 9.6. Null without any number. */
export function parseToolMajor(text: string): number | null {
  const found = /(?<!\d)\d+\.\d+/.exec(text) ?? /\d+/.exec(text)
  if (!found) return null
  const major = parseFloat(found[0])
  return major >= 10 ? Math.trunc(major) : major
}
