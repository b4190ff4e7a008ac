// How does DuckDB read a JSON file so that nothing is lost? Left to itself it looks at the first documents only: a
// later 5.75 becomes 6 in a column of whole numbers, and a field that first occurs later is missing. So all of them
// are looked at, once. Reading then follows what was found; DuckDB would look again for each query.

import type { DuckDBConnection } from '@duckdb/node-api'
import { stat } from 'node:fs/promises'
import { DUCKDB } from '../../shared/engines/sql-dialect'
import { singleQuoted } from '../../shared/engines/text-literals'
import type { Misfit } from './misfit'
import { rowsOf, SAMPLE_ROWS, typedTable } from './typed-table'

const COMPARED_ROWS = 1_000
const CHECKED_BYTES = 64 * 1_024 * 1_024
/** Texts that may be dates. DuckDB would take 13-01-24 for a day in 2013. */
const MAY_BE_DATE = /^(?:VARCHAR|DATE|TIME(?:STAMP.*)?)$/

interface Column {
  readonly name: string
  readonly type: string
}

export interface JsonFile {
  readonly path: string
  readonly view: string
  readonly kind: 'json' | 'ndjson'
  readonly reader: string // that detects the format
  readonly misfits: readonly Misfit[]
}

/** Returns the SQL to be written after FROM; undefined when DuckDB has to detect the format each time. */
export async function jsonReader(
  connection: DuckDBConnection,
  { path, view, kind, reader: detecting, misfits }: JsonFile,
): Promise<string | undefined> {
  const described = await rowsOf(connection, `DESCRIBE FROM ${detecting}`)
  const columns = described.map(([name, type]) => ({ name: name!, type: type! }))
  const names = new Set(columns.map(({ name }) => name.toLowerCase()))
  // Names that differ in case only.
  const isRenamed = ({ name }: Column) =>
    /_\d+$/.test(name) && names.has(name.slice(0, name.lastIndexOf('_')).toLowerCase())
  if (columns.some(isRenamed)) return undefined

  const typed = new Set(
    columns.filter(({ type }) => !MAY_BE_DATE.test(type)).map(({ name }) => name),
  )
  const compared = columns.map(({ name }) =>
    typed.has(name) ? DUCKDB.quoteIdent(name) : `${DUCKDB.quoteIdent(name)} IS NULL`,
  )
  const firstRows = async (source: string) =>
    JSON.stringify(
      await rowsOf(
        connection,
        `SELECT ${compared.join(', ')} FROM ${source} LIMIT ${COMPARED_ROWS}`,
      ),
    )
  const expected = await firstRows(detecting)
  const read = columns.map(({ name, type }) => ({ name, type: typed.has(name) ? type : 'VARCHAR' }))
  for (const format of kind === 'json' ? ['array', 'auto'] : ['newline_delimited']) {
    const options = `format = '${format}', auto_detect = false, columns = ${columnList(read)}`
    const reader = `read_json(${singleQuoted(path)}, ${options})`
    if ((await firstRows(reader).catch(() => undefined)) !== expected) continue
    const cells = columns.map(({ name }) => DUCKDB.quoteIdent(name))
    const texts = columns.map(({ name }, at) => (typed.has(name) ? 'NULL' : cells[at]))
    const isSmall = (await stat(path)).size <= CHECKED_BYTES
    return typedTable(connection, {
      view,
      misfits,
      cells,
      typed,
      from: `FROM ${reader}`,
      onlyDates: true,
      names: columns.map(({ name }) => name),
      rows: await rowsOf(
        connection,
        `SELECT ${texts.join(', ')} FROM ${reader} LIMIT ${SAMPLE_ROWS}`,
      ),
      checkedRows: isSmall ? undefined : SAMPLE_ROWS,
    })
  }
  return undefined
}

function columnList(columns: readonly Column[]): string {
  const entries = columns.map(({ name, type }) => `${singleQuoted(name)}: ${singleQuoted(type)}`)
  return `{${entries.join(', ')}}`
}
