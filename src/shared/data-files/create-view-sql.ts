import { DUCKDB } from '../engines/sql-dialect'
import { singleQuoted } from '../engines/text-literals'
import type { DataFileKind } from './data-file-kind'

/**
 * Returns the DuckDB statement that creates or replaces a view. `reader` is written after
 * FROM, like the result of `fileReader`.
 */
export function createViewSql(viewName: string, reader: string): string {
  return `CREATE OR REPLACE VIEW ${DUCKDB.quoteIdent(viewName)} AS SELECT * FROM ${reader}`
}

/** Returns the call that reads a file, or one sheet of a workbook, to be written after FROM. */
export function fileReader(path: string, kind: DataFileKind, sheet?: string): string {
  const file = singleQuoted(path)
  switch (kind) {
    case 'csv':
      return `read_csv_auto(${file})`
    case 'tsv':
      return `read_csv_auto(${file}, delim = '\\t')`
    case 'parquet':
      return `read_parquet(${file})`
    case 'json':
      return `read_json_auto(${file}, format = 'auto')`
    case 'ndjson':
      return `read_json_auto(${file}, format = 'newline_delimited')`
    case 'xlsx':
      return sheet ? `read_xlsx(${file}, sheet = ${singleQuoted(sheet)})` : `read_xlsx(${file})`
    case 'sqlite':
      throw new Error('The tables of a SQLite file are copied, since DuckDB cannot read it.')
    case 'duckdb':
      throw new Error('A .duckdb file is a database, not a view source.')
  }
}
