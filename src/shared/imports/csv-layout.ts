// How is the table of a CSV file laid out: what separates its cells, where does it begin, and which names do its
// columns have? Nothing is taken for a comment, since #N/A and #1 begin rows of data.

import { CsvParser, type CsvCell } from './csv-parser'
import { detectDelimiter, detectHeader } from './detect-csv'
import { valueKind } from './value-kind'

const COMPARED_ROWS = 200
const MOST_LINES_ABOVE = 50

/** The beginning of a text file. */
export interface TextHead {
  readonly text: string
  readonly isWhole: boolean
}

export interface Quoting {
  readonly quote: string // empty: no quoting
  readonly escape: '"' | '\\' | ''
}

export interface CsvLayout extends Quoting {
  readonly delimiter: string
  readonly linesAbove: number // the table, such as a bank's address; they are not read
  readonly first: readonly CsvCell[] // the row with which the table begins
  readonly width: number // of the longest row
}

/** Undefined for a file without rows. */
export function csvLayout(
  { text, isWhole }: TextHead,
  quoting: Quoting,
  knownDelimiter?: string,
): CsvLayout | undefined {
  const told = /^sep=(.)\r?\n/i.exec(text) // a line for spreadsheets
  const delimiter =
    told?.[1] ??
    knownDelimiter ??
    detectDelimiter(text, (beginning, tried) => {
      const isAll = isWhole && beginning.length === text.length
      return csvRows({ text: beginning, isWhole: isAll }, quoting, tried).rows
    })
  const { rows, lines } = csvRows({ text, isWhole }, quoting, delimiter)
  const start = told ? 1 : tableStart(rows)
  const table = rows.slice(start)
  if (table.length === 0) return undefined
  return {
    ...quoting,
    delimiter,
    linesAbove: start > 0 ? lines[start]! - 1 : 0,
    first: table[0]!,
    width: table.reduce((widest, row) => Math.max(widest, row.length), 0),
  }
}

export interface CsvRows {
  readonly rows: CsvCell[][]
  readonly lines: number[] // where each of them begins
}

/** Returns the rows as our own parser finds them. */
function csvRows({ text, isWhole }: TextHead, quoting: Quoting, delimiter: string): CsvRows {
  const parser = new CsvParser({ delimiter, quote: quoting.quote, nullString: '' })
  const rows = [...parser.push(withPlainQuotes(text, quoting))]
  const lines = [...parser.rowLines]
  if (!isWhole) return { rows, lines }
  try {
    rows.push(...parser.end())
    return { rows, lines: [...lines, ...parser.rowLines] }
  } catch {
    return { rows, lines } // the last quote is left open
  }
}

/** The text with quotes as our own parser knows them. */
export function withPlainQuotes(text: string, { escape }: Quoting): string {
  const plain = text.replace(/([,;\t|]) +"/g, '$1"') // DuckDB skips blanks before a quote
  if (escape !== '\\') return plain
  return plain.replace(/\\(.)/gs, (_, next) => (next === '"' ? '""' : next))
}

/**
 * Returns the row with which the table begins. Rows above it are left out only when at least half of their cells are
 * empty that have names beneath, and these stand above values: anything else may be data. The cells of comments do not
 * count: # Station: Ulm, Germany
 */
function tableStart(rows: readonly (readonly CsvCell[])[]): number {
  let most = 0
  for (const [start, row] of rows.slice(0, MOST_LINES_ABOVE).entries()) {
    const filled = row.filter((cell) => cell?.trim()).length
    const isFuller = filled > most && (start === 0 || filled >= 2 * most)
    if (!COMMENT.test(row[0] ?? '')) most = Math.max(most, filled)
    if (!isFuller) continue
    const table = rows.slice(start, start + COMPARED_ROWS)
    if (filled > 1 && detectHeader(table) && standsAboveValues(table)) {
      return start
    }
  }
  return 0
}

/** #1 and #N/A begin rows of data. */
const COMMENT = /^#+\s+\p{L}/u

function standsAboveValues([names = [], ...below]: readonly (readonly CsvCell[])[]): boolean {
  return names.some((name, at) => {
    const values = below.map((row) => row[at]?.trim()).filter(Boolean)
    return (
      valueKind(name ?? '') === 'text' &&
      values.length > 0 &&
      values.every((value) => valueKind(value!) !== 'text')
    )
  })
}
