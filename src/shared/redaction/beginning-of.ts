// How much of a server's text is logged, kept in the history or sent on? It may be megabytes long, of which
// nobody reads more than the beginning. The tab in which the statement ran has the whole.

const MOST_CHARACTERS = 10_000

/**
 * Cuts a long text, at a blank where it can: half a URL would no longer show that it holds a password. The
 * quotes around the dots end a value that was cut within its quotes, so that it is redacted to its end.
 */
export function beginningOf(text: string): string {
  if (text.length <= MOST_CHARACTERS) return text
  const beginning = text.slice(0, MOST_CHARACTERS)
  const lastBlank = Math.max(beginning.lastIndexOf(' '), beginning.lastIndexOf('\n'))
  return `${lastBlank < 0 ? beginning : beginning.slice(0, lastBlank)} "…"`
}
