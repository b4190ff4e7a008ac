// A block copied from a spreadsheet, or from the grid itself, as rows of fields. Null stands for NULL.

export function parseClipboardBlock(text: string): (string | null)[][] {
  const source = text.replace(/\r\n?/g, '\n').replace(/\n$/, '')
  const rows: (string | null)[][] = [[]]
  let field = ''
  let wasQuoted = false
  let inQuotes = false

  function endField() {
    rows.at(-1)!.push(field === 'NULL' && !wasQuoted ? null : field)
    field = ''
    wasQuoted = false
  }

  for (let at = 0; at < source.length; at++) {
    const char = source[at]!
    if (inQuotes) {
      if (char !== '"') field += char
      else if (source[at + 1] === '"') field += source[++at]!
      else inQuotes = false
    } else if (char === '"' && field === '' && !wasQuoted) {
      inQuotes = true
      wasQuoted = true
    } else if (char === '\t' || char === '\n') {
      endField()
      if (char === '\n') rows.push([])
    } else {
      field += char
    }
  }
  endField()
  return rows
}
