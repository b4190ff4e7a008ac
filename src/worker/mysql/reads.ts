// Reads the rows of a statement: up to the result caps, or all of them for an export.

import type { ColumnMeta, Row } from '../../shared/results/query-result'
import {
  appendBoundedRows,
  emptyBoundState,
  MAX_RESULT_BYTES,
  MAX_RESULT_BYTES_CEILING,
  MAX_RESULT_ROWS,
} from '../../shared/results/result-bounds'
import { looksLikeWriteSql } from '../../shared/sql/looks-like-write-sql'
import { leadingKeyword } from '../../shared/sql/sql-skeleton'
import type { ExportBatch } from '../driver'
import { readExactCell } from './cells'
import type { MysqlConnection } from './connection'
import type { MysqlSession } from './session'
import type { Statement } from './statement'

const EXPORT_BATCH_ROWS = 500

export interface ReadOptions {
  readonly maxRows?: number | undefined
  readonly maxBytes?: number | undefined
  readonly rowCeiling?: number | undefined // lifts the usual most that `maxRows` can ask for
  readonly onRows?: ((rows: readonly Row[]) => void) | undefined // with all so far, while there are more
}

export interface BoundedResult {
  readonly columns: ColumnMeta[]
  readonly rows: Row[]
  readonly rowCount: number
  readonly command: string | undefined
  readonly truncated: boolean
}

export async function readBounded(
  connection: MysqlConnection,
  session: MysqlSession,
  sql: string,
  params?: readonly unknown[],
  { maxRows = MAX_RESULT_ROWS, maxBytes = MAX_RESULT_BYTES, rowCeiling, onRows }: ReadOptions = {},
): Promise<BoundedResult> {
  const rowCap = Math.min(maxRows, rowCeiling ?? MAX_RESULT_ROWS)
  const byteCap = Math.min(maxBytes, MAX_RESULT_BYTES_CEILING)
  const kept = emptyBoundState()
  const statement = session.open(sql, params)
  for (let rows = await statement.next(); rows; rows = await statement.next()) {
    if (appendBoundedRows(kept, rows, rowCap, byteCap)) break
    onRows?.(kept.rows)
  }
  await giveUpRest(connection, session, statement)
  return {
    columns: statement.columns,
    rows: kept.rows,
    rowCount: statement.columns.length === 0 ? statement.affectedRows : kept.rows.length,
    command: leadingKeyword(sql, 'mysql').toUpperCase() || undefined,
    truncated: kept.truncated,
  }
}

export async function* streamRows(
  connection: MysqlConnection,
  session: MysqlSession,
  sql: string,
  params?: readonly unknown[],
): AsyncGenerator<ExportBatch> {
  const statement = session.open(sql, params, readExactCell)
  try {
    let rows = (await statement.next()) ?? []
    const { columns } = statement
    if (rows.length === 0) yield { columns, rows }
    while (rows.length > 0) {
      for (let start = 0; start < rows.length; start += EXPORT_BATCH_ROWS) {
        yield { columns, rows: rows.slice(start, start + EXPORT_BATCH_ROWS) }
      }
      rows = (await statement.next()) ?? []
    }
  } finally {
    await giveUpRest(connection, session, statement)
  }
}

/**
 * The server can only be stopped by a kill. That undoes what the statement did, so one that may change
 * something runs to its end, and its failure counts.
 */
async function giveUpRest(
  connection: MysqlConnection,
  session: MysqlSession,
  statement: Statement,
): Promise<void> {
  if (statement.hasEnded) return
  const onlyReads = !looksLikeWriteSql(statement.sql, 'mysql')
  // Meanwhile the rows wait on the server: nobody asks for them.
  if (onlyReads) await connection.kill(session).catch(() => {})
  try {
    while (await statement.next());
  } catch (error) {
    if (!onlyReads) throw error
  }
}
