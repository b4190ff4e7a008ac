// What an import would read from a file, judged by the file's beginning: its columns with the type that
// fits them, and the first rows.

import type { CsvExportOptions } from '../../shared/exports/export-job'
import { csvLayout } from '../../shared/imports/csv-layout'
import { CsvParser, type CsvCell } from '../../shared/imports/csv-parser'
import { detectHeader } from '../../shared/imports/detect-csv'
import { groupedColumns } from '../../shared/imports/grouped-numbers'
import { JsonArrayStream } from '../../shared/imports/json-array-stream'
import { jsonCell, jsonKeys, parseJsonObject } from '../../shared/imports/json-objects'
import { LineSplitter } from '../../shared/imports/line-splitter'
import { SAMPLE_STATEMENT_LENGTH, SAMPLE_STATEMENTS } from '../../shared/imports/script-sample'
import { inferColumnTypes } from '../../shared/imports/type-inferrer'
import type { ImportPreviewRequest, ImportPreviewResult } from '../../shared/imports/import-job'
import { splitSqlStatements } from '../../shared/sql/split-statements'
import type { FileHead } from './read-head'

const PREVIEW_ROWS = 20
const INFER_ROWS = 500

type Content = Omit<ImportPreviewResult, 'path' | 'format' | 'size' | 'truncated'>

/** `truncated` when the text is only the beginning of the file. `exports` says how the user's exports are written. */
export function buildImportPreview(
  { path, format, csv }: ImportPreviewRequest,
  { text: textWithMark, size }: FileHead,
  truncated: boolean,
  exports: Partial<CsvExportOptions> = {},
): ImportPreviewResult {
  const text = textWithMark.replace(/^\uFEFF/, '')
  const file = { path, format, size, truncated }
  switch (format) {
    case 'sql':
      return { ...file, ...previewSql(text, truncated) }
    case 'csv':
    case 'tsv': {
      // Every CSV file that Ketrel exports begins with the mark, but so do many that spreadsheets write. They
      // put no quotes around a text NULL, so the word counts only for users who export it.
      const isMarked = text !== textWithMark
      const found: ImportPreviewRequest['csv'] = {
        ...(format === 'tsv' && TABS),
        ...(isMarked && { exported: exports.formulaGuard === false ? 'plain' : 'guarded' }),
        ...(isMarked && exports.nullAs === 'NULL' && { nullWord: true }),
      }
      return { ...file, ...previewCsv(text, truncated, { ...found, ...csv }) }
    }
    case 'json':
    case 'ndjson':
      return { ...file, ...previewJson(recordsOf(text, truncated, format)) }
  }
}

const TABS = { delimiter: '\t' }

function previewSql(text: string, truncated: boolean): Content {
  const found = splitSqlStatements(text)
  const whole = truncated ? found.slice(0, -1) : found
  const statements = whole
    .slice(0, SAMPLE_STATEMENTS)
    .map((statement) => statement.slice(0, SAMPLE_STATEMENT_LENGTH))
  return { columns: [], rows: [], types: [], statements }
}

function previewCsv(
  text: string,
  truncated: boolean,
  given: NonNullable<ImportPreviewRequest['csv']>,
): Content {
  const { quote = '"', nullString = '' } = given
  const layout = csvLayout({ text, isWhole: !truncated }, { quote, escape: '"' }, given.delimiter)
  const { delimiter = layout?.delimiter ?? ',' } = given
  const linesAbove = layout?.linesAbove ?? 0
  const reading = { ...given, delimiter, quote, nullString, linesAbove }
  const rows = parseCsv(text, truncated, new CsvParser(reading), linesAbove)
  const { header = detectHeader(rows) } = given
  const width = widthOf(rows.slice(0, INFER_ROWS))
  const names = header ? rows[0] : undefined
  const data = header ? rows.slice(1) : rows
  const sample = data.slice(0, INFER_ROWS)
  const grouped = groupedColumns(sample, delimiter)
  const types = inferColumnTypes(sample, width)
  return {
    csv: { ...reading, header },
    columns: Array.from({ length: width }, (_, index) => {
      return names?.[index]?.trim() ? names[index] : `column ${index + 1}`
    }),
    rows: data.slice(0, PREVIEW_ROWS).map((row) => {
      return Array.from({ length: width }, (_, index) => row[index] ?? null)
    }),
    types: types.map((type, at) => (grouped.includes(at) ? 'text' : type)),
    ...(grouped.length > 0 && { grouped }),
  }
}

function parseCsv(
  text: string,
  truncated: boolean,
  parser: CsvParser,
  linesAbove: number,
): CsvCell[][] {
  const all = parser.push(text)
  const rows = all.filter((_, at) => parser.rowLines[at]! > linesAbove)
  if (truncated) return rows
  try {
    return [...rows, ...parser.end()]
  } catch {
    return rows // the last quote is never closed; the import will say so
  }
}

function widthOf(rows: readonly CsvCell[][]): number {
  return rows.reduce((widest, row) => Math.max(widest, row.length), 0)
}

function recordsOf(text: string, truncated: boolean, format: 'json' | 'ndjson'): string[] {
  const reader = format === 'ndjson' ? new LineSplitter() : new JsonArrayStream()
  const records = reader.push(text)
  return truncated ? records : [...records, ...(reader.end() ?? [])]
}

function previewJson(records: readonly string[]): Content {
  const objects = records.slice(0, INFER_ROWS).map(parseJsonObject)
  const columns = jsonKeys(objects)
  const rows = objects.map((object) => columns.map((column) => jsonCell(object.get(column))))
  const types = inferColumnTypes(rows, columns.length)
  // A text that looks like JSON is still a text, and would become one within the JSON column.
  const isText = (column: string) =>
    objects.some((object) => typeof object.get(column) === 'string')
  return {
    columns,
    rows: rows.slice(0, PREVIEW_ROWS),
    types: types.map((type, at) => (type === 'jsonb' && isText(columns[at]!) ? 'text' : type)),
  }
}
