// How does a row become a line of CSV? One set of rules for files, the clipboard and the audit log.

import { bytesText, dateTimeText, decimalText, jsonText } from '../engines/cell-text'
import type { CsvExportOptions } from './export-job'
import type { ColumnMeta, Row } from '../results/query-result'

/** Spreadsheets take a file without this mark for one in their old local encoding. */
export const CSV_BOM = '\uFEFF'

export const DEFAULT_CSV_OPTIONS: CsvExportOptions = {
  delimiter: ',',
  header: true,
  quote: '"',
  nullAs: 'empty',
  lineEnding: 'crlf',
  formulaGuard: true,
}

export function formatCsvHeader(columns: readonly ColumnMeta[], options: CsvExportOptions): string {
  return formatCsvRow(
    columns.map((column) => column.name),
    options,
  )
}

export function formatCsvRow(row: Readonly<Row>, options: CsvExportOptions): string {
  return row.map((cell) => csvEscape(cell, options)).join(options.delimiter)
}

/** Writes one field. A text that a reader could take for NULL gets quotes, which tell the two apart. */
export function csvEscape(value: unknown, options = DEFAULT_CSV_OPTIONS): string {
  if (value === null || value === undefined) return options.nullAs === 'NULL' ? 'NULL' : ''
  const text = typeof value === 'string' ? guarded(value, options) : plainText(value)
  const { delimiter, quote } = options
  const needsQuotes =
    text === '' ||
    text === 'NULL' ||
    text.includes(delimiter) ||
    text.includes(quote) ||
    text.includes('\n') ||
    text.includes('\r')
  return needsQuotes ? quote + text.replaceAll(quote, quote + quote) + quote : text
}

/** A spreadsheet would run a text such as =HYPERLINK(…) as a formula; an apostrophe stops it. */
function guarded(text: string, { formulaGuard }: CsvExportOptions): string {
  return formulaGuard !== false && isFormula(text) ? `'${text}` : text
}

/** Takes away the apostrophe that an export put before a text. */
export function withoutFormulaGuard(text: string): string {
  return text.startsWith("'") && isFormula(text) ? text.slice(1) : text
}

function isFormula(text: string): boolean {
  return FORMULA_START.test(text) && !PLAIN_NUMBER.test(text)
}

function plainText(value: unknown): string {
  if (typeof value === 'number') return decimalText(value)
  if (value instanceof Date) return dateTimeText(value)
  if (value instanceof Uint8Array) return bytesText(value)
  return typeof value === 'object' ? jsonText(value) : String(value)
}

// A text such as '=1 gets another apostrophe, so that an import knows which one to take away.
const FORMULA_START = /^'*[=+\-@\t\r]/
const PLAIN_NUMBER = /^'*[+-]?(\d+(\.\d*)?|\.\d+)([eE][+-]?\d+)?$/
