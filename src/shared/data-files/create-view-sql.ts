import { DUCKDB } from '../engines/sql-dialect'
import { singleQuoted } from '../engines/text-literals'
import type { DataFileKind } from './data-file-kind'

/** The DuckDB statement that makes a file, or one sheet of a workbook, a view. */
export function createViewSql(
  viewName: string,
  path: string,
  kind: DataFileKind,
  sheet?: string,
): string {
  return `CREATE VIEW ${DUCKDB.quoteIdent(viewName)} AS SELECT * FROM ${reader(singleQuoted(path), kind, sheet)}`
}

function reader(file: string, kind: DataFileKind, sheet: string | undefined): string {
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
