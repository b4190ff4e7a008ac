// A search that means what the user typed: `%` and `_` are themselves, not wildcards.

/** For `LIKE ? ESCAPE '\'`. */
export function containsPattern(text: string): string {
  return `%${text.replace(/[\\%_]/g, '\\$&')}%`
}
