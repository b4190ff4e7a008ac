// Which PostgreSQL type fits every value of a column? The import proposes it for a new table.

import type { CsvCell } from './csv-parser'

export class TypeInferrer {
  private empty = true
  private hasTimeZone = false
  private candidates = CANDIDATES

  add(value: CsvCell): void {
    const text = value?.trim()
    if (!text) return
    this.empty = false
    if (!this.candidates.every(({ fits }) => fits(text))) {
      this.candidates = this.candidates.filter(({ fits }) => fits(text))
    }
    if (TIMESTAMP.test(text) && ENDS_WITH_ZONE.test(text)) this.hasTimeZone = true
  }

  result(): string {
    const type = this.empty ? undefined : this.candidates[0]?.type
    return type === 'timestamp' && this.hasTimeZone ? 'timestamptz' : (type ?? 'text')
  }
}

export function inferColumnTypes(rows: readonly (readonly CsvCell[])[], width: number): string[] {
  const columns = Array.from({ length: width }, () => new TypeInferrer())
  for (const row of rows) {
    for (const [index, column] of columns.entries()) column.add(row[index] ?? null)
  }
  return columns.map((column) => column.result())
}

/**
 * Whether a column of this type, which the first rows have suggested, keeps a later value as it is. PostgreSQL itself
 * refuses only a part of the others: it would store 01067 as 1067, and the day alone of 2024-01-02 10:15.
 */
export function keepsValue(type: string, value: string): boolean {
  const text = value.trim()
  if (!/\d/.test(text)) return true // such as NaN, or a word that the server refuses
  if (type === 'timestamp') {
    return DATE.test(text) || (TIMESTAMP.test(text) && !ENDS_WITH_ZONE.test(text))
  }
  if (!['integer', 'bigint', 'numeric', 'date'].includes(type)) return true
  return CANDIDATES.find((candidate) => candidate.type === type)!.fits(text)
}

/** Whether a text holds a JSON object or array. */
export function looksLikeJson(value: string): boolean {
  const text = value.trim()
  const enclosed =
    (text.startsWith('{') && text.endsWith('}')) || (text.startsWith('[') && text.endsWith(']'))
  if (!enclosed) return false
  try {
    JSON.parse(text)
    return true
  } catch {
    return false
  }
}

/** Compares digits, since turning a very long number into a big integer takes very long. */
function fitsInteger(text: string, largest: string): boolean {
  if (!INTEGER.test(text)) return false
  const digits = text.replace('-', '')
  return digits.length < largest.length || (digits.length === largest.length && digits <= largest)
}

// A phone number would lose its plus sign as a number.
const INTEGER = /^-?(0|[1-9]\d*)$/
const DATE = /^\d{4}-\d{2}-\d{2}$/
const TIMESTAMP = /^\d{4}-\d{2}-\d{2}[T ]\d{2}:\d{2}(:\d{2}(\.\d+)?)?\s*(Z|[+-]\d{2}(:?\d{2})?)?$/
const ENDS_WITH_ZONE = /(Z|[+-]\d{2}(:?\d{2})?)$/

// From the narrowest to the widest; the first that every value fits is the type.
const CANDIDATES: readonly { type: string; fits: (text: string) => boolean }[] = [
  { type: 'boolean', fits: (text) => /^(true|false|t|f|yes|no)$/i.test(text) },
  { type: 'integer', fits: (text) => fitsInteger(text, '2147483647') },
  { type: 'bigint', fits: (text) => fitsInteger(text, '9223372036854775807') },
  {
    type: 'numeric',
    fits: (text) => /^-?((0|[1-9]\d*)(\.\d+)?|\.\d+)([eE][+-]?\d+)?$/.test(text),
  },
  { type: 'date', fits: (text) => DATE.test(text) },
  { type: 'timestamp', fits: (text) => TIMESTAMP.test(text) },
  {
    type: 'uuid',
    fits: (text) => /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i.test(text),
  },
  { type: 'jsonb', fits: looksLikeJson },
]
