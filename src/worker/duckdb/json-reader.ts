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
const DETECTED = 'ketrel_detected'
const CHECKED_BYTES = 64 * 1_024 * 1_024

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

/** Returns the SQL to be written after FROM. */
export async function jsonReader(
  connection: DuckDBConnection,
  { path, view, kind, reader: detecting, misfits }: JsonFile,
): Promise<string> {
  const firstRows = (from: string) =>
    rowsOf(connection, `SELECT * FROM ${from} LIMIT ${COMPARED_ROWS}`)
  // A table, since each mention of the reader itself looks at all documents again.
  await connection.run(
    `CREATE OR REPLACE TEMP TABLE ${DETECTED} AS FROM ${detecting} LIMIT ${COMPARED_ROWS}`,
  )
  const described = await rowsOf(connection, `DESCRIBE ${DETECTED}`)
  const columns = described.map(([name, type]) => ({ name: name!, type: type! }))
  const expected = JSON.stringify(await firstRows(DETECTED))
  await connection.run(`DROP TABLE ${DETECTED}`)

  let reader = detecting // for each query anew
  for (const format of hasRenamed(columns) ? [] : FORMATS[kind]) {
    const options = `format = '${format}', auto_detect = false, columns = ${columnList(columns)}`
    const explicit = `read_json(${singleQuoted(path)}, ${options})`
    const found = await firstRows(explicit).catch(() => undefined)
    if (JSON.stringify(found) !== expected) continue
    reader = explicit
    break
  }
  const cells = columns.map(({ name }) => DUCKDB.quoteIdent(name))
  const texts = columns.map(({ type }, at) => (type === 'VARCHAR' ? cells[at] : 'NULL'))
  const isSmall = (await stat(path)).size <= CHECKED_BYTES
  return typedTable(connection, {
    view,
    misfits,
    cells,
    typed: new Set(columns.filter(({ type }) => type !== 'VARCHAR').map(({ name }) => name)),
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

const FORMATS = { json: ['array', 'auto'], ndjson: ['newline_delimited'] } as const

/** Whether names may differ in case only. DuckDB then adds a number to one, and finds it only while it detects. */
function hasRenamed(columns: readonly Column[]): boolean {
  const names = new Set(columns.map(({ name }) => name.toLowerCase()))
  return columns.some(
    ({ name }) =>
      /_\d+$/.test(name) && names.has(name.slice(0, name.lastIndexOf('_')).toLowerCase()),
  )
}

function columnList(columns: readonly Column[]): string {
  const entries = columns.map(({ name, type }) => `${singleQuoted(name)}: ${singleQuoted(type)}`)
  return `{${entries.join(', ')}}`
}
