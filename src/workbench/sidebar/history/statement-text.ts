// A recorded statement may be as long as a dump. These are the pieces of it that lists show.

const LONGEST_PREVIEW = 800
const LONGEST_TOOLTIP = 2_000
const LONGEST_NAME = 60

export function preview(sql: string): string {
  return cut(sql, LONGEST_PREVIEW)
}

export function tooltipOf(sql: string): string {
  return cut(sql, LONGEST_TOOLTIP)
}

/** Returns the beginning of a statement without line breaks, at most `length` characters long. */
export function statementStart(sql: string, length: number): string {
  // Four times the length makes up for the blanks that are removed, without reading a whole dump.
  return sql
    .trimStart()
    .slice(0, length * 4)
    .replace(/\s+/g, ' ')
    .trimEnd()
    .slice(0, length)
}

/** What a statement of the history is called when it is saved, unless the user types something else. */
export function defaultSnippetName(sql: string): string {
  const [firstLine = ''] = sql.trim().split(/\r?\n/, 1)
  return firstLine.slice(0, LONGEST_NAME) || 'query'
}

function cut(text: string, length: number): string {
  return text.length > length ? `${text.slice(0, length)}…` : text
}
