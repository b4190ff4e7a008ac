// A search that means what the user typed: `%` and `_` are themselves, not wildcards.

/** Returns the pattern for `LIKE ? ESCAPE '\'`. */
export function containsPattern(text: string): string {
  return `%${text.replace(/[\\%_]/g, '\\$&')}%`
}
