// What does the head of a CSV file say about the rest: which character separates the fields, and
// does the first row hold names?

import type { CsvCell } from './csv-parser'
import { valueKind, type ValueKind } from './value-kind'

const DELIMITERS = [',', '\t', ';', '|']
const SAMPLE_LINES = 12
const HEADER_ROWS = 500
const MEASURES: ReadonlySet<ValueKind> = new Set(['number', 'date', 'time'])

/** Returns the character that occurs equally often in the most lines; in a tie, the one that occurs most. */
export function detectDelimiter(sample: string): string {
  const lines = sample
    .split(/[\r\n]+/)
    .filter((line) => line !== '')
    .slice(0, SAMPLE_LINES)
  let best = ','
  let bestScore = 0
  for (const delimiter of DELIMITERS) {
    const counts = lines.map((line) => countOutsideQuotes(line, delimiter))
    const [first = 0] = counts
    if (first === 0) continue
    const score = 1_000 * counts.filter((count) => count === first).length + first
    if (score > bestScore) {
      best = delimiter
      bestScore = score
    }
  }
  return best
}

export function countOutsideQuotes(line: string, delimiter: string): number {
  let count = 0
  let inQuotes = false
  for (const character of line) {
    if (character === '"') inQuotes = !inQuotes
    else if (character === delimiter && !inQuotes) count++
  }
  return count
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
