// What does the head of a CSV file say about the rest: which character separates the fields, and
// does the first row hold names?

import type { CsvCell } from './csv-parser'
import { inferColumnTypes } from './type-inferrer'

const DELIMITERS = [',', '\t', ';', '|']
const SAMPLE_LINES = 12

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

/** Whether the first row holds names: distinct texts, none of which looks like a number, a date or another value. */
export function detectHeader(rows: readonly (readonly CsvCell[])[]): boolean {
  const names = (rows[0] ?? []).map((cell) => (cell ?? '').trim().toLowerCase())
  if (names.length === 0 || names.includes('') || new Set(names).size < names.length) return false
  return inferColumnTypes([names], names.length).every((type) => type === 'text')
}
