// The server counts the lines of the statement that it got, and the user those of the editor.

/** Returns the error with the line numbers of the editor. An arrow under a quoted line keeps its place. */
export function linesInEditor(error: string, linesBefore = 0): string {
  if (linesBefore === 0) return error
  let shift = 0
  return error
    .replace(LINE, (found, words: string, line: string) => {
      const shown = String(Number(line) + linesBefore)
      if (words === 'LINE ') shift = shown.length - line.length
      return words + shown
    })
    .replace(/^ *\^/m, (arrow) => ' '.repeat(shift) + arrow)
}

/** PostgreSQL and DuckDB; MySQL; ClickHouse. Other lines are those of a document or of a routine's own words. */
const LINE = /(^LINE |' at line |\(line )(\d+)(?=: |, col|, COL| \(statement |$)/gm
