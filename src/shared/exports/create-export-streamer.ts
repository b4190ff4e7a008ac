// Turns the rows of a result into the text of a file, batch by batch: a result of any size is
// written with no more than one batch of it in memory.

import type { SqlDialect } from '../engines/sql-dialect'
import type { CsvExportOptions, ExportFormat, InsertRules } from './export-job'
import type { ColumnMeta, Row } from '../results/query-result'
import { CSV_BOM, DEFAULT_CSV_OPTIONS, formatCsvHeader, formatCsvRow } from './csv-text'
import { formatJsonRecord, uniqueColumnKeys } from './json-record'
import { insertFormatter } from './sql-insert'

export interface ExportStreamerOptions {
  readonly csv?: CsvExportOptions
  readonly targetTable?: string // qualified and quoted, for INSERT statements
  readonly insertRules?: InsertRules // of that table
  readonly dialect?: SqlDialect // PostgreSQL's when absent
}

/** Call `begin` once, `writeRows` for each batch, and `end` once. */
export interface ExportStreamer {
  begin(): void
  writeRows(rows: readonly Readonly<Row>[]): void
  end(): void
}

/** `sink` gets the pieces of the text in order. */
export function createExportStreamer(
  format: ExportFormat,
  columns: readonly ColumnMeta[],
  sink: (piece: string) => void,
  options: ExportStreamerOptions = {},
): ExportStreamer {
  switch (format) {
    case 'csv':
      return csvStreamer(columns, sink, options.csv ?? DEFAULT_CSV_OPTIONS)
    case 'json':
      return jsonStreamer(columns, sink)
    case 'sql':
      return sqlStreamer(columns, sink, options)
  }
}

function csvStreamer(
  columns: readonly ColumnMeta[],
  sink: (piece: string) => void,
  options: CsvExportOptions,
): ExportStreamer {
  const lineEnding = options.lineEnding === 'lf' ? '\n' : '\r\n'
  return {
    begin() {
      sink(CSV_BOM)
      if (options.header) sink(formatCsvHeader(columns, options) + lineEnding)
    },
    writeRows(rows) {
      for (const row of rows) sink(formatCsvRow(row, options) + lineEnding)
    },
    end() {},
  }
}

function jsonStreamer(
  columns: readonly ColumnMeta[],
  sink: (piece: string) => void,
): ExportStreamer {
  const keys = uniqueColumnKeys(columns)
  const types = columns.map(({ dataTypeName }) => dataTypeName ?? '')
  let separator = '  '
  return {
    begin() {
      sink('[\n')
    },
    writeRows(rows) {
      for (const row of rows) {
        sink(separator + formatJsonRecord(keys, row, types))
        separator = ',\n  '
      }
    },
    end() {
      sink('\n]\n')
    },
  }
}

function sqlStreamer(
  columns: readonly ColumnMeta[],
  sink: (piece: string) => void,
  { targetTable, insertRules, dialect }: ExportStreamerOptions,
): ExportStreamer {
  const format = insertFormatter(columns, { table: targetTable, rules: insertRules, dialect })
  return {
    begin() {},
    writeRows(rows) {
      for (const row of rows) sink(format(row) + '\n')
    },
    end() {},
  }
}
