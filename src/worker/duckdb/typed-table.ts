// A table of texts as one whose columns have types. A text that does not fit is an error, which names it.

import type { DuckDBConnection } from '@duckdb/node-api'
import { DUCKDB } from '../../shared/engines/sql-dialect'
import { singleQuoted } from '../../shared/engines/text-literals'
import { columnReading, type ColumnReading } from './column-reading'
import { misfitOf, misfitSql, type Misfit, type MisfitColumn } from './misfit'

export const SAMPLE_ROWS = 20_480
export const SAMPLE_CELLS = 1_000_000

export interface TextTable {
  readonly view: string // named by the errors
  readonly from: string // FROM and what follows
  readonly cells: readonly string[] // the names there of the columns
  readonly names: readonly string[] // that they get
  readonly rows: readonly (readonly (string | null)[])[] // the first
  readonly misfits: readonly Misfit[] // that queries have met
  /** How many rows are read once to see whether they fit; undefined for all. */
  readonly checkedRows: number | undefined
  readonly typed?: ReadonlySet<string> // names of columns that have a type already
  readonly onlyDates?: boolean // whether texts with numbers stay texts
  readonly dotsMayGroup?: boolean // whether 1.234 may mean one thousand
}

/** Returns the SQL to be written after FROM. */
export async function typedTable(connection: DuckDBConnection, table: TextTable): Promise<string> {
  const { view, from, cells, names, checkedRows } = table
  const misfits = [...table.misfits]
  const columnSql = async (at: number) => {
    const cell = cells[at]!
    if (table.typed?.has(names[at]!)) return cell
    const known = misfits.filter((misfit) => misfit.at === at)
    const texts = [...table.rows.map((row) => row[at] ?? ''), ...known.map(({ value }) => value)]
    const options = {
      refused: known.map(({ type }) => type),
      onlyDates: table.onlyDates,
      dotsMayGroup: table.dotsMayGroup,
    }
    let reading = columnReading(texts, options)
    if (reading && 'deciding' in reading) {
      const decides = `regexp_full_match(trim(${cell}), ${singleQuoted(reading.deciding)})`
      const [row] = await rowsOf(connection, `SELECT ${cell} ${from} WHERE ${decides} LIMIT 1`)
      reading = row?.[0] ? columnReading([...texts, row[0]], options) : undefined
    }
    if (!reading || 'deciding' in reading) return cell
    return typedCell(cell, reading, { view, at, type: reading.type })
  }
  const columns: string[] = []
  for (const at of cells.keys()) columns.push(await columnSql(at))
  // There may be more columns: a folder named year=2024 adds one.
  const others = `* EXCLUDE (${cells.join(', ')})`
  for (;;) {
    const named = columns.map((sql, at) => `${sql} AS ${DUCKDB.quoteIdent(names[at]!)}`)
    const typed = `(SELECT ${named.join(', ')}, ${others} ${from})`
    const counts = names.map((name) => `count(${DUCKDB.quoteIdent(name)})`).join(', ')
    const checked = checkedRows === undefined ? typed : `(FROM ${typed} LIMIT ${checkedRows})`
    try {
      await connection.run(`SELECT ${counts} FROM ${checked}`)
      return typed
    } catch (error) {
      const misfit = misfitOf(error)
      if (!misfit) throw error
      misfits.push(misfit)
      columns[misfit.at] = await columnSql(misfit.at)
    }
  }
}

function typedCell(
  cell: string,
  { pattern, isExact, cast }: ColumnReading,
  column: MisfitColumn,
): string {
  const text = `trim(${cell})`
  const fits = [`regexp_full_match(${text}, ${singleQuoted(pattern)})`, isExact?.sql(text)]
  const value = `CASE WHEN ${fits.filter(Boolean).join(' AND ')} THEN ${cast(text)} END`
  return `CASE WHEN ${text} <> '' THEN coalesce(${value}, ${misfitSql(column, cell)}) END`
}

export async function rowsOf(
  connection: DuckDBConnection,
  sql: string,
): Promise<(string | null)[][]> {
  return (await connection.runAndReadAll(sql)).getRowsJson() as (string | null)[][]
}
