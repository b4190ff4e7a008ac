// How does DuckDB read a file whose format it has detected once? Left to itself it looks at the file again each
// time a query names it, and checking a query names it several times.

import type { DuckDBConnection } from '@duckdb/node-api'
import type { DataFileKind } from '../../shared/data-files/data-file-kind'
import { singleQuoted } from '../../shared/engines/text-literals'

const COMPARED_ROWS = 1_000

interface Column {
  readonly name: string
  readonly type: string
}

/**
 * Returns the table function with all detected options, to be used in place of `reader`; undefined when
 * DuckDB has to detect the format each time.
 */
export async function detectedReader(
  connection: DuckDBConnection,
  { reader, path, kind }: { reader: string; path: string; kind: DataFileKind },
): Promise<string | undefined> {
  switch (kind) {
    case 'json':
    case 'ndjson':
      return jsonReader(connection, reader, path, kind)
    default:
      return undefined
  }
}

/** Detection also finds dates in other forms and tells apart names that differ in case: then it has to stay. */
async function jsonReader(
  connection: DuckDBConnection,
  detecting: string,
  path: string,
  kind: 'json' | 'ndjson',
): Promise<string | undefined> {
  const described = await rowsOf(connection, `DESCRIBE FROM ${detecting}`)
  const columns = described.map(([name, type]) => ({ name: String(name), type: String(type) }))
  const names = new Set(columns.map(({ name }) => name.toLowerCase()))
  const isRenamed = ({ name }: Column) =>
    /_\d+$/.test(name) && names.has(name.slice(0, name.lastIndexOf('_')).toLowerCase())
  if (columns.some(isRenamed)) return undefined
  const formats = kind === 'json' ? ['array', 'auto'] : ['newline_delimited']
  const firstRows = (source: string) =>
    rowsOf(connection, `SELECT * FROM ${source} LIMIT ${COMPARED_ROWS}`).then(JSON.stringify)
  const expected = await firstRows(detecting)
  for (const format of formats) {
    const options = `format = '${format}', auto_detect = false, columns = ${columnList(columns)}`
    const reader = `read_json(${singleQuoted(path)}, ${options})`
    if ((await firstRows(reader).catch(() => undefined)) === expected) return reader
  }
  return undefined
}

function columnList(columns: readonly Column[]): string {
  const entries = columns.map(({ name, type }) => `${singleQuoted(name)}: ${singleQuoted(type)}`)
  return `{${entries.join(', ')}}`
}

async function rowsOf(connection: DuckDBConnection, sql: string) {
  return (await connection.runAndReadAll(sql)).getRowsJson()
}
