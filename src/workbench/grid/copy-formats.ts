// Rows of the grid as text for the clipboard, in seven formats.

import { POSTGRES_DIALECT, type SqlDialect } from '../../shared/engines/sql-dialect'
import type { ColumnMeta, Row } from '../../shared/results/query-result'
import { cellToText } from '../tables/cell-to-text'

export type CopyFormat = 'tsv' | 'tsv-header' | 'csv' | 'csv-header' | 'json' | 'markdown' | 'sql'

export const COPY_FORMATS: readonly { readonly value: CopyFormat; readonly label: string }[] = [
  { value: 'tsv', label: 'Tab-separated' },
  { value: 'tsv-header', label: 'Tab-separated with header' },
  { value: 'csv', label: 'CSV' },
  { value: 'csv-header', label: 'CSV with header' },
  { value: 'json', label: 'JSON' },
  { value: 'markdown', label: 'Markdown' },
  { value: 'sql', label: 'SQL INSERT' },
]

export interface CopyTable {
  readonly schema?: string | undefined
  readonly name: string
}

/** The dialect matters for SQL only: what one engine reads as a text may end early in another. */
export function formatRows(
  format: CopyFormat,
  columns: readonly ColumnMeta[],
  rows: readonly Row[],
  colIndices: readonly number[],
  table?: CopyTable,
  dialect: SqlDialect = POSTGRES_DIALECT,
): string {
  const copied = colIndices.flatMap((index) => {
    const column = columns[index]
    return column ? [{ ...column, index }] : []
  })
  const names = copied.map(({ name }) => name)
  const texts = (row: Row) =>
    copied.map(({ index, dataTypeName }) => cellToText(row[index], dataTypeName))
  switch (format) {
    case 'tsv':
    case 'tsv-header':
      return lines(format === 'tsv' ? [] : [names], rows, '\t', tsvField)
    case 'csv':
    case 'csv-header':
      return lines(format === 'csv' ? [] : [names], rows, ',', csvField)
    case 'markdown':
      return [names.map(markdownField), names.map(() => '---')]
        .concat(rows.map((row) => texts(row).map(markdownField)))
        .map((fields) => `| ${fields.join(' | ')} |`)
        .join('\n')
    case 'sql': {
      const { quoteIdent, qualify, quoteText } = dialect
      const target = table ? qualify(table.schema, table.name) : quoteIdent('target_table')
      const start = `INSERT INTO ${target} (${names.map(quoteIdent).join(', ')}) VALUES`
      return rows
        .map((row) => {
          const values = texts(row).map((text) => (text === null ? 'NULL' : quoteText(text)))
          return `${start} (${values.join(', ')});`
        })
        .join('\n')
    }
    case 'json':
      return rows.length === 0
        ? '[]'
        : `[\n${rows.map((row) => jsonRecord(copied, row)).join(',\n')}\n]`
  }

  function lines(
    header: string[][],
    rows: readonly Row[],
    separator: string,
    field: (text: string | null) => string,
  ): string {
    return [...header, ...rows.map(texts)]
      .map((fields) => fields.map(field).join(separator))
      .join('\n')
  }
}

function tsvField(text: string | null): string {
  if (text === null) return 'NULL'
  return /[\t\r\n"]/.test(text) ? quoted(text) : text
}

function csvField(text: string | null): string {
  if (text === null) return ''
  return /["\r\n,]|^\s|\s$/.test(text) ? quoted(text) : text
}

function quoted(text: string): string {
  return `"${text.replaceAll('"', '""')}"`
}

function markdownField(text: string | null): string {
  return text === null ? 'NULL' : text.replaceAll('|', '\\|').replace(/\r?\n/g, '<br>')
}

type CopiedColumn = ColumnMeta & { readonly index: number }

/** Put together by member: an object would move a column named 2024 to the front. */
function jsonRecord(columns: readonly CopiedColumn[], row: Row): string {
  const members = new Map<string, string>()
  for (const { name, dataTypeName, index } of columns) {
    const value = JSON.stringify(jsonValue(row[index], dataTypeName), null, 2)
    members.set(name, value.replaceAll('\n', '\n    '))
  }
  const texts = [...members].map(([name, value]) => `    ${JSON.stringify(name)}: ${value}`)
  return texts.length === 0 ? '  {}' : `  {\n${texts.join(',\n')}\n  }`
}

function jsonValue(value: unknown, typeName: string): unknown {
  if (value === null || value === undefined) return null
  if (/^jsonb?$/i.test(typeName)) return value
  if (typeof value === 'boolean' || (typeof value === 'number' && Number.isFinite(value))) {
    return value
  }
  return cellToText(value, typeName)
}
