// Reads the rows of a statement: up to the result caps, or all of them for an export.

import { looksLikeWriteSql } from '../../shared/sql/looks-like-write-sql'
import { leadingKeyword, MARIADB_BLOCK, sqlSkeleton } from '../../shared/sql/sql-skeleton'
import type { ExportBatch } from '../driver'
import { keepRows, type BoundedResult, type ReadOptions } from '../keep-rows'
import { readExactCell } from './cells'
import type { MysqlConnection } from './connection'
import { settledWithin } from '../settled-within'
import { assertNotCancelled } from '../statement-refusals'
import type { MysqlSession } from './session'
import { FurtherResults } from './further-results'
import type { Statement } from './statement'

const EXPORT_BATCH_ROWS = 500
const LONGEST_REST_MS = 3_000 // of rows that nobody wants, where no kill can stop them

export async function readBounded(
  connection: MysqlConnection,
  session: MysqlSession,
  sql: string,
  params?: readonly unknown[],
  options: ReadOptions = {},
): Promise<BoundedResult> {
  const { kept, keep } = keepRows(options)
  const further = new FurtherResults(options)
  const mayWrite = () => connection.mayWriteByFunction(session, sql)
  // With one session, this cannot be asked later, and before FOUND_ROWS() it would change the answer.
  const isAskedFirst = connection.hasOneSession && !/found_rows/i.test(sql)
  const wouldWrite = isAskedFirst && (await mayWrite())
  assertNotCancelled(session)
  const statement = session.open(sql, params)
  const command = leadingKeyword(sql, 'mysql').toUpperCase()
  const mayReturnMore = command === 'CALL' || MARIADB_BLOCK.test(sqlSkeleton(sql, 'mysql'))
  for (let next = await statement.next(); next; next = await statement.next()) {
    if (next.resultIndex > 0) further.keep(next)
    else if (!keep(next.rows)) options.onRows?.(kept.rows)
    else if (!mayReturnMore) break
  }
  const writes = !statement.isReadToEnd && (isAskedFirst ? wouldWrite : await mayWrite())
  await giveUpRest(connection, session, statement, { writes })
  return {
    columns: statement.columns,
    rows: kept.rows,
    rowCount: statement.columns.length === 0 ? statement.affectedRows : kept.rows.length,
    command: command || undefined,
    truncated: kept.truncated,
    ...further.describe(statement),
  }
}

export async function* streamRows(
  connection: MysqlConnection,
  session: MysqlSession,
  sql: string,
  params?: readonly unknown[],
): AsyncGenerator<ExportBatch> {
  assertNotCancelled(session)
  const statement = session.open(sql, params, readExactCell)
  try {
    let next = await statement.next()
    const { columns } = statement
    if (next?.resultIndex !== 0) yield { columns, rows: [] }
    for (; next?.resultIndex === 0; next = await statement.next()) {
      for (let start = 0; start < next.rows.length; start += EXPORT_BATCH_ROWS) {
        yield { columns, rows: next.rows.slice(start, start + EXPORT_BATCH_ROWS) }
      }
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
  const isKilled =
    !onlyReads ||
    statement.hasEnded ||
    (await connection.kill(session).then(
      () => true,
      () => false,
    ))
  const rest = readToEnd(statement)
  if (!isKilled && session.txnState === 'none' && !(await settledWithin(LONGEST_REST_MS, rest))) {
    connection.hangUp(session)
  }
  try {
    await rest
  } catch (error) {
    if (!onlyReads) throw error
  }
}

async function readToEnd(statement: Statement): Promise<void> {
  while (await statement.next());
}
