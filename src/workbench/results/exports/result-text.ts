// A result as text for the clipboard, in six formats.

import type { SqlDialect } from '../../../shared/engines/sql-dialect'
import { decimalText, jsonText } from '../../../shared/engines/cell-text'
import { createExportStreamer } from '../../../shared/exports/create-export-streamer'
import { CSV_BOM } from '../../../shared/exports/csv-text'
import type {
  CsvExportOptions,
  ExportFormat,
  InsertRules,
} from '../../../shared/exports/export-job'
import type { QueryResult, Row } from '../../../shared/results/query-result'

export type CopyAsFormat = 'markdown' | 'html' | 'tsv'

export interface ResultTextOptions {
  readonly targetTable?: string | undefined // qualified and quoted, for INSERT statements
  readonly insertRules?: InsertRules | undefined
  readonly csv: CsvExportOptions
  readonly dialect: SqlDialect
}

export function formatResult(
  { columns, rows }: QueryResult,
  format: ExportFormat | CopyAsFormat,
  { targetTable, insertRules, csv, dialect }: ResultTextOptions,
): string {
  const names = columns.map(({ name }) => name)
  switch (format) {
    case 'markdown':
      return toMarkdown(names, rows)
    case 'html':
      return toHtml(names, rows)
    case 'tsv':
      return toTsv(names, rows)
    default: {
      const pieces: string[] = []
      const options = {
        csv,
        dialect,
        ...(targetTable && { targetTable }),
        ...(insertRules && { insertRules }),
      }
      const streamer = createExportStreamer(format, columns, (piece) => pieces.push(piece), options)
      streamer.begin()
      streamer.writeRows(rows)
      streamer.end()
      // The byte order mark is for files; in a copied text it would be one more character.
      return pieces.filter((piece) => piece !== CSV_BOM).join('')
    }
  }
}

function toMarkdown(names: readonly string[], rows: readonly Row[]): string {
  const line = (cells: readonly string[]) => `| ${cells.join(' | ')} |`
  const cell = (value: unknown) =>
    isNull(value) ? 'NULL' : plainCell(value).replaceAll('|', '\\|').replace(/\r?\n/g, '<br>')
  return [
    line(names.map(cell)),
    line(names.map(() => '---')),
    ...rows.map((row) => line(names.map((_, index) => cell(row[index])))),
  ].join('\n')
}

function toHtml(names: readonly string[], rows: readonly Row[]): string {
  const cells = (tag: string, values: readonly unknown[]) =>
    values.map((value) => `<${tag}>${escapeHtml(plainCell(value))}</${tag}>`).join('')
  return [
    '<table>',
    `<thead><tr>${cells('th', names)}</tr></thead>`,
    '<tbody>',
    rows.map((row) => `<tr>${cells('td', row)}</tr>`).join('\n'),
    '</tbody>',
    '</table>',
  ].join('\n')
}

function toTsv(names: readonly string[], rows: readonly Row[]): string {
  const line = (values: readonly unknown[]) =>
    values.map((value) => plainCell(value).replace(/[\t\r\n]+/g, ' ')).join('\t')
  return [names, ...rows].map(line).join('\n')
}

function plainCell(value: unknown): string {
  if (isNull(value)) return ''
  if (typeof value === 'number') return decimalText(value)
  return typeof value === 'object' ? jsonText(value) : String(value)
}

function isNull(value: unknown): value is null | undefined {
  return value === null || value === undefined
}

function escapeHtml(text: string): string {
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
}
