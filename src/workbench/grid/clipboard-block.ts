// A block copied from a spreadsheet, or from another grid, as rows of fields. Null stands for NULL.

export type CellBlock = readonly (readonly (string | null)[])[]

export function parseClipboardBlock(text: string): (string | null)[][] {
  const source = text.replace(/\r\n?/g, '\n').replace(/\n$/, '')
  const rows: (string | null)[][] = [[]]
  let at = 0
  for (;;) {
    const quoted = source[at] === '"' ? quotedPart(source, at) : undefined
    const restAt = quoted?.end ?? at
    const end = fieldEnd(source, restAt)
    const rest = source.slice(restAt, end)
    rows.at(-1)!.push(quoted ? quoted.text + rest : rest === 'NULL' ? null : rest)
    if (end === source.length) return rows
    if (source[end] === '\n') rows.push([])
    at = end + 1
  }
}

function fieldEnd(source: string, from: number): number {
  let end = from
  while (end < source.length && source[end] !== '\t' && source[end] !== '\n') end++
  return end
}

/**
 * Reads a quoted field, from the quote at `start` to the closing one. Some spreadsheets copy a value that
 * begins with a quotation mark without quoting it. So the closing quote must end the field, or the field must
 * hold a doubled quote; otherwise the result is undefined, and the mark an ordinary character.
 */
function quotedPart(source: string, start: number): { text: string; end: number } | undefined {
  let quote = source.indexOf('"', start + 1)
  let hasDoubled = false
  while (quote >= 0 && source[quote + 1] === '"') {
    hasDoubled = true
    quote = source.indexOf('"', quote + 2)
  }
  if (quote < 0) return undefined
  const end = quote + 1
  const endsField = end === source.length || source[end] === '\t' || source[end] === '\n'
  if (!endsField && !hasDoubled) return undefined
  return { text: source.slice(start + 1, quote).replaceAll('""', '"'), end }
}
