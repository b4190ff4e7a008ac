// What does the head of a CSV file say about the rest: which character separates the fields, and
// does the first row hold names?

import { CsvParser, type CsvCell } from './csv-parser'
import { valueKind, type ValueKind } from './value-kind'

const DELIMITERS = [',', ';', '\t', '|']
const DELIMITER_LENGTH = 32 * 1_024
const COMPARED_ROWS = 200
const HEADER_ROWS = 500
const MEASURES: ReadonlySet<ValueKind> = new Set(['number', 'date', 'time'])

/**
 * Returns the character that makes the most rows equally long. Cells in which another one is left count against
 * it, unless they are values: 1,5;2,5 holds two numbers.
 */
export function detectDelimiter(
  text: string,
  parse: (beginning: string, delimiter: string) => readonly (readonly CsvCell[])[] = rowsOf,
): string {
  const beginning = text.slice(0, DELIMITER_LENGTH)
  let best = ','
  let bestScore = 0
  for (const delimiter of DELIMITERS) {
    const rows = parse(beginning, delimiter).slice(0, COMPARED_ROWS)
    const width = usualWidth(rows)
    if (width < 2) continue
    // A text of a single column may hold a semicolon or a tab here and there.
    const separated = rows.filter(({ length }) => length > 1).length
    if (delimiter !== ',' && separated < rows.length / 2) continue
    const others = DELIMITERS.filter((other) => other !== delimiter)
    const table = rows.filter((row) => row.length === width)
    const cells = table.flat()
    const unseparated = cells.filter(
      (cell) => cell && others.some((other) => cell.includes(other)) && valueKind(cell) === 'text',
    )
    const score = table.length / rows.length - unseparated.length / cells.length
    if (score > bestScore) {
      best = delimiter
      bestScore = score
    }
  }
  return best
}

/** The length that most rows have, of those with several cells. */
function usualWidth(rows: readonly (readonly CsvCell[])[]): number {
  const counts = new Map<number, number>()
  for (const { length } of rows) if (length > 1) counts.set(length, (counts.get(length) ?? 0) + 1)
  return [...counts].sort(([, count], [, other]) => other - count)[0]?.[0] ?? 1
}

function rowsOf(text: string, delimiter: string): CsvCell[][] {
  const parser = new CsvParser({ delimiter, quote: '"', nullString: '' })
  const rows = parser.push(text)
  try {
    return [...rows, ...parser.end()]
  } catch {
    return rows // cut within quotes
  }
}

/**
 * Whether the first row holds names. Different texts are names, unless one of them is of the same kind as a
 * value below it: a row that is taken for names is missing from every sum. With `mayHaveGaps` a name
 * may also be blank or there twice, if another one is a text above nothing but values.
 */
export function detectHeader(
  rows: readonly (readonly CsvCell[])[],
  { mayHaveGaps = false } = {},
): boolean {
  const [first = [], ...below] = rows.slice(0, HEADER_ROWS)
  const names = first.map(trimmed)
  const columns = names.map((_, at) => below.map((row) => trimmed(row[at])).filter(Boolean))
  const isValue = (name: string, at: number): boolean => {
    const kind = valueKind(name)
    if (kind === 'text' || kind === 'missing') return kind === 'missing'
    if (below.length === 0) return true
    if (isYear(name) && isNameOfYear(names, at, below[0]!, columns[at]!)) return false
    if (columns[at]!.length === 0) return kind !== 'boolean'
    // A column of letters may hold a y without meaning yes.
    const isSame = (value: string) => valueKind(value) === kind
    return kind === 'boolean' ? columns[at]!.every(isSame) : columns[at]!.some(isSame)
  }
  if (names.some(isValue)) return false
  // A text that comes again below is a value, unless all do: then two files were joined.
  const again = names.filter((name, at) => name !== '' && columns[at]!.includes(name)).length
  if (again > 0 && again < names.length) return false
  const different = new Set(names.map((name) => name.toLowerCase()))
  if (names.length > 0 && !different.has('') && different.size === names.length) return true
  return (
    mayHaveGaps &&
    names.some((name, at) => {
      const column = columns[at]!.filter((value) => valueKind(value) !== 'missing')
      const isText = name !== '' && !MEASURES.has(valueKind(name))
      return isText && column.length > 0 && column.every((value) => MEASURES.has(valueKind(value)))
    })
  )
}

const trimmed = (cell: CsvCell | undefined) => (cell ?? '').trim()

const isYear = (text: string) => /^(?:19|20)\d\d$/.test(text)

/** Years side by side are names, such as 2023, 2024, unless the next row goes on with years like these. */
function isNameOfYear(
  names: readonly string[],
  at: number,
  next: readonly CsvCell[],
  below: readonly string[],
): boolean {
  const isInSeries = (row: readonly string[]) =>
    [at - 1, at + 1].some(
      (beside) =>
        isYear(row[at] ?? '') &&
        isYear(row[beside] ?? '') &&
        Math.abs(Number(row[at]) - Number(row[beside])) === 1,
    )
  return isInSeries(names) ? !isInSeries(next.map(trimmed)) : !below.some(isYear)
}
