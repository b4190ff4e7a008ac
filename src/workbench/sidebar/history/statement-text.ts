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

/** Without line breaks, and never longer than asked for. */
export function onOneLine(sql: string, length: number): string {
  // Four times the length leaves room for the blanks that go, and a dump is not read to its end.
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
