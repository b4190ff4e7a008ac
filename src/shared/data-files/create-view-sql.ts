import { DUCKDB } from '../engines/sql-dialect'
import { singleQuoted } from '../engines/text-literals'
import type { DataFileKind } from './data-file-kind'

/** The alias of the file in each of these views. */
export const DATA_FILE = 'data_file'

/**
 * Returns the DuckDB statement that creates or replaces a view. `reader` is written after
 * FROM, like the result of `fileReader`. The alias shows later that the columns are the file's own.
 */
export function createViewSql(viewName: string, reader: string): string {
  return `CREATE OR REPLACE VIEW ${DUCKDB.quoteIdent(viewName)} AS SELECT * FROM ${reader} AS ${DATA_FILE}`
}

// DuckDB would look at the first ones only, and leave out what later ones have besides. It would also take 13-01-24
// for a day in the year 13, so no text has the form that its dates must have.
const NO_DATE = singleQuoted('\u0001')
const ALL_DOCUMENTS = `sample_size = -1, dateformat = ${NO_DATE}, timestampformat = ${NO_DATE}`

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
      return `read_json_auto(${file}, format = 'auto', ${ALL_DOCUMENTS})`
    case 'ndjson':
      return `read_json_auto(${file}, format = 'newline_delimited', ${ALL_DOCUMENTS})`
    case 'xlsx':
      return sheetReader(sheet ? `${file}, sheet = ${singleQuoted(sheet)}` : file)
    case 'sqlite':
      throw new Error('The tables of a SQLite file are copied, since DuckDB cannot read it.')
    case 'duckdb':
      throw new Error('A .duckdb file is a database, not a view source.')
  }
}

/**
 * By itself DuckDB ends a sheet at its first blank row. Blank rows are left out, since a sheet may have a million of
 * them at its end, as when a whole column has a colour.
 */
function sheetReader(sheet: string): string {
  return `(FROM read_xlsx(${sheet}, stop_at_empty = false) WHERE concat(*COLUMNS(*)) <> '')`
}
