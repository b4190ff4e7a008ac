// The tables of a SQLite file beside other data files. DuckDB reads such files only with an extension that has
// to be downloaded, so they are copied: SQLite's own library reads them, a piece at a time.

import type { DuckDBAppender, DuckDBConnection } from '@duckdb/node-api'
import Database from 'better-sqlite3'
import { DUCKDB, SQLITE } from '../../shared/engines/sql-dialect'

const ROWS_AT_ONCE = 5_000

type Cell = bigint | number | string | Buffer | null

export function sqliteTableNames(path: string): string[] {
  const database = openFile(path)
  try {
    // The escaped underscore stands for itself, so sqlite_sequence is left out while a table named
    // sqlitedata stays.
    return database
      .prepare<[], string>(
        `SELECT name FROM sqlite_master
         WHERE type IN ('table', 'view') AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\' ORDER BY name`,
      )
      .pluck()
      .all()
  } finally {
    database.close()
  }
}

export async function copySqliteTable(
  connection: DuckDBConnection,
  { path, table, as: copy }: { path: string; table: string; as: string },
  signal?: AbortSignal,
): Promise<void> {
  const database = openFile(path)
  try {
    const all = `SELECT * FROM ${SQLITE.quoteIdent(table)}`
    const names = database
      .prepare(all)
      .columns()
      .map(({ name }) => name)
    // Each column costs a scan of the whole table before any row is copied.
    const types = names.map((name) => columnType(database, table, name))
    const columns = names.map((name, at) => `${DUCKDB.quoteIdent(name)} ${types[at]}`)
    await connection.run(`CREATE TABLE ${DUCKDB.quoteIdent(copy)} (${columns.join(', ')})`)
    const appender = await connection.createAppender(copy)
    try {
      let count = 0
      // safeIntegers turns integers into bigints, which appendBigInt takes and which stay exact
      // above 2 ** 53. Reals stay numbers, and asText relies on that difference. raw gives arrays
      // in the order of the SELECT, so a cell's position finds its type.
      for (const row of database.prepare<[], Cell[]>(all).safeIntegers().raw().iterate()) {
        for (const [at, cell] of row.entries()) append(appender, types[at], cell)
        appender.endRow()
        // The worker goes on answering meanwhile.
        if (++count % ROWS_AT_ONCE === 0) await new Promise((resolve) => setImmediate(resolve))
        // Within the loop an abort can arrive only during the pause above, as the rest never
        // yields. Nothing here drops the new table then.
        signal?.throwIfAborted()
      }
    } finally {
      appender.closeSync()
    }
  } finally {
    database.close()
  }
}

function openFile(path: string): Database.Database {
  return new Database(path, { readonly: true, fileMustExist: true })
}

/** Chooses the type by the values that are there, since any SQLite column may hold any kind. */
function columnType(database: Database.Database, table: string, name: string): string {
  const [column, from] = [SQLITE.quoteIdent(name), SQLITE.quoteIdent(table)]
  const kinds = database
    .prepare<[], string>(
      `SELECT DISTINCT CASE WHEN typeof(${column}) = 'integer'
         AND ${column} NOT BETWEEN -${EXACT_IN_DOUBLE} AND ${EXACT_IN_DOUBLE}
         THEN 'long' ELSE typeof(${column}) END FROM ${from}`,
    )
    .pluck()
    .all()
    .filter((kind) => kind !== 'null')
  // Values 1, 2.5 and NULL leave the key 'integer,real', hence DOUBLE. With 2 ** 53 + 1 beside 2.5
  // the key is 'long,real', which has no entry, because a double would lose digits: the column
  // becomes text. So does one with no rows or only NULLs.
  return TYPES.get(kinds.sort().join()) ?? 'VARCHAR'
}

const EXACT_IN_DOUBLE = 2 ** 53

/**
 * The keys hold their kinds in alphabetical order, as the sort in columnType leaves them.
 */
const TYPES = new Map([
  ['integer', 'BIGINT'],
  ['long', 'BIGINT'],
  ['integer,long', 'BIGINT'],
  ['real', 'DOUBLE'],
  ['integer,real', 'DOUBLE'],
  ['blob', 'BLOB'],
])

function append(appender: DuckDBAppender, type: string | undefined, cell: Cell): void {
  if (cell === null) appender.appendNull()
  else if (type === 'BIGINT') appender.appendBigInt(cell as bigint)
  else if (type === 'DOUBLE') appender.appendDouble(Number(cell))
  else if (type === 'BLOB') appender.appendBlob(cell as Buffer)
  else appender.appendVarchar(asText(cell))
}

/**
 * The integer 2 becomes 2 and the real 2 becomes 2.0, so the two stay apart in a text column. The
 * bytes 01 ff become \x01ff.
 */
function asText(cell: NonNullable<Cell>): string {
  if (Buffer.isBuffer(cell)) return `\\x${cell.toString('hex')}`
  const text = String(cell)
  const isWholeReal = typeof cell === 'number' && /^-?\d+$/.test(text)
  return isWholeReal ? `${text}.0` : text
}
