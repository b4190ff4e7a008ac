// Which names do the columns of a CSV file get?

import type { CsvCell } from '../../shared/imports/csv-parser'

/** Names as DuckDB itself would give them, since saved queries use them. */
export function columnNames(header: readonly CsvCell[], width: number): string[] {
  const digits = String(width - 1).length
  const taken = new Set<string>()
  const repeats = new Map<string, number>()
  return Array.from({ length: width }, (_, at) => {
    let name = header[at]?.trim() || `column${String(at).padStart(digits, '0')}`
    while (taken.has(name.toLowerCase())) {
      const number = (repeats.get(name.toLowerCase()) ?? 0) + 1
      repeats.set(name.toLowerCase(), number)
      name = `${name}_${number}`
    }
    taken.add(name.toLowerCase())
    return name
  })
}
