// Reads the rows of a statement: up to the result caps, or all of them for an export.

import { looksLikeWriteSql } from '../../shared/sql/looks-like-write-sql'
import { leadingKeyword } from '../../shared/sql/sql-skeleton'
import type { ExportBatch } from '../driver'
import { keepRows, type BoundedResult, type ReadOptions } from '../keep-rows'
import { readExactCell } from './cells'
import type { MysqlConnection } from './connection'
import type { MysqlSession } from './session'
import type { Statement } from './statement'

const EXPORT_BATCH_ROWS = 500

export async function readBounded(
  connection: MysqlConnection,
  session: MysqlSession,
  sql: string,
  params?: readonly unknown[],
  options: ReadOptions = {},
): Promise<BoundedResult> {
  const { kept, keep } = keepRows(options)
  const statement = session.open(sql, params)
  for (let rows = await statement.next(); rows; rows = await statement.next()) {
    if (keep(rows)) break
    options.onRows?.(kept.rows)
  }
  const writes = !statement.isReadToEnd && (await connection.mayWriteByFunction(session, sql))
  await giveUpRest(connection, session, statement, { writes })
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
  { writes = false } = {},
): Promise<void> {
  if (statement.isReadToEnd) return
  const onlyReads = !writes && !looksLikeWriteSql(statement.sql, 'mysql')
  // Meanwhile the rows wait on the server: nobody asks for them.
  if (onlyReads && !statement.hasEnded) await connection.kill(session).catch(() => {})
  try {
    while (await statement.next());
  } catch (error) {
    if (!onlyReads) throw error
  }
}
