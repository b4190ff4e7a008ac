// Which files can be opened as data, and what does the user read about those that cannot?

import type { ImportFormat } from '../imports/import-job'

export type DataFileKind =
  'csv' | 'tsv' | 'parquet' | 'json' | 'ndjson' | 'xlsx' | 'sqlite' | 'duckdb'

export const COMPRESSED = /\.gz$/i

/** The endings that the file pickers offer. */
export const DATA_FILE_EXTENSIONS = {
  tabular: ['csv', 'tsv', 'tab', 'parquet', 'json', 'jsonl', 'ndjson', 'xlsx', 'gz'],
  database: ['duckdb', 'ddb'],
}

export const DATA_FILE_KIND_LABEL: Record<DataFileKind, string> = {
  csv: 'CSV',
  tsv: 'TSV',
  parquet: 'Parquet',
  json: 'JSON',
  ndjson: 'NDJSON',
  xlsx: 'Excel workbook',
  sqlite: 'SQLite database',
  duckdb: 'DuckDB database',
}

export function dataFileKind(path: string): DataFileKind | undefined {
  const name = baseName(path)
  const plainName = name.replace(COMPRESSED, '').toLowerCase()
  const found = KINDS.get(plainName.slice(plainName.lastIndexOf('.') + 1))
  if (!found || !plainName.includes('.')) return undefined
  return found.compressible || !COMPRESSED.test(name) ? found.kind : undefined
}

/** Why a file cannot be opened as data; undefined when it can. */
export function dataFilePathProblem(path: string): string | undefined {
  if (path === '' || path.includes('\0')) return 'The file path is not valid.'
  if (/[*?[\]]/.test(path)) {
    return 'File names containing * ? [ or ] are not supported (DuckDB would read them as patterns). Rename the file.'
  }
  if (dataFileKind(path)) return undefined
  if (/\.xls$/i.test(path)) {
    return 'Old .xls workbooks are not supported. Save it as .xlsx (Excel: File → Save As) and open that.'
  }
  return 'Unsupported file type. Open a CSV, TSV, Parquet, JSON, NDJSON or Excel (.xlsx) file (or a .duckdb database).'
}

/** How a file would be imported into a table; undefined when its ending names no format. */
export function formatFromPath(path: string): ImportFormat | undefined {
  const [, extension = ''] = /\.([a-z0-9]+)$/.exec(path.toLowerCase()) ?? []
  return IMPORT_FORMATS.get(extension)
}

/** The file's name without its folders, of either system's form. */
export function baseName(path: string): string {
  return path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1)
}

const KINDS = new Map<string, { kind: DataFileKind; compressible: boolean }>([
  ['csv', { kind: 'csv', compressible: true }],
  ['tsv', { kind: 'tsv', compressible: true }],
  ['tab', { kind: 'tsv', compressible: true }],
  ['parquet', { kind: 'parquet', compressible: false }],
  ['json', { kind: 'json', compressible: true }],
  ['ndjson', { kind: 'ndjson', compressible: true }],
  ['jsonl', { kind: 'ndjson', compressible: true }],
  ['xlsx', { kind: 'xlsx', compressible: false }],
  ...['db', 'sqlite', 'sqlite3', 'db3', 's3db'].map(
    (ending) => [ending, { kind: 'sqlite', compressible: false }] as const,
  ),
  ['duckdb', { kind: 'duckdb', compressible: false }],
  ['ddb', { kind: 'duckdb', compressible: false }],
])

const IMPORT_FORMATS = new Map<string, ImportFormat>([
  ['csv', 'csv'],
  ['txt', 'csv'],
  ['tsv', 'tsv'],
  ['tab', 'tsv'],
  ['json', 'json'],
  ['ndjson', 'ndjson'],
  ['jsonl', 'ndjson'],
  ['sql', 'sql'],
])
