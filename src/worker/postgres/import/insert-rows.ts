// Puts the rows of a file into a table, many with each statement. When the server refuses one of these,
// its rows are tried in ever smaller parts, so that the user reads which row was at fault.

import { ConnectionLostError } from '../../../shared/errors/connection-lost'
import { rowsPerBatch } from '../../../shared/imports/rows-per-batch'
import type { ImportJobSpec } from '../../../shared/imports/import-job'
import { checkIdent, qualifiedName, quoteIdent } from '../../../shared/sql/postgres-names'
import { messageWithDetail } from '../../message-with-detail'
import type { ImportProgress } from '../../imports/import-progress'
import type { ImportRow } from '../../imports/read-rows'
import { RowError, sampleOfCells } from '../../imports/row-error'
import type { PostgresSession } from '../session'

const MAX_BATCH_CHARS = 8 * 1_024 * 1_024 // a thousand long documents would not fit into one message

const SAVEPOINT = 'ketrel_import_batch'

type Target = Pick<ImportJobSpec, 'schema' | 'table' | 'columns' | 'batchRows'>

export async function insertRows(
  session: PostgresSession,
  target: Target,
  rowsOfChunks: AsyncIterable<Iterable<ImportRow>>,
  progress: ImportProgress,
): Promise<void> {
  const batchRows = rowsPerBatch(target.columns.length, target.batchRows)
  let batch: ImportRow[] = []
  let batchChars = 0
  let wholeBatchSql: string | undefined
  let inserted = Promise.resolve() // the batch on its way, while the next one is read

  async function flush(): Promise<void> {
    const rows = batch
    batch = []
    batchChars = 0
    await inserted
    if (rows.length === 0) return
    const isWhole = rows.length === batchRows
    inserted = insertBatch(session, target, rows, progress, () =>
      isWhole
        ? (wholeBatchSql ??= batchInsert(target, batchRows))
        : batchInsert(target, rows.length),
    )
    inserted.catch(() => {}) // reported when the next batch is ready, or at the end
  }

  try {
    for await (const rows of rowsOfChunks) {
      for (const row of rows) {
        progress.rowsRead++
        batch.push(row)
        for (const cell of row.cells) batchChars += cell?.length ?? 0
        if (batch.length === batchRows || batchChars >= MAX_BATCH_CHARS) await flush()
      }
      progress.step()
    }
    await flush()
  } finally {
    await inserted // its error counts before one of the file, which comes later
  }
}

function batchInsert({ schema, table, columns }: Target, rows: number): string {
  const names = columns.map(({ target }) => quoteIdent(checkIdent(target, 'Column name')))
  let parameter = 0
  const tuples = Array.from({ length: rows }, () => {
    return `(${columns.map(() => `$${++parameter}`).join(', ')})`
  })
  return `INSERT INTO ${qualifiedName(schema, table)} (${names.join(', ')}) VALUES ${tuples.join(', ')}`
}

async function insertBatch(
  session: PostgresSession,
  target: Target,
  rows: readonly ImportRow[],
  progress: ImportProgress,
  sql: () => string,
): Promise<void> {
  const batchError = await refusalOf(session, rows, sql)
  if (batchError === undefined) {
    progress.rowsImported += rows.length
    progress.step()
    return
  }
  let suspects = rows
  while (suspects.length > 0) {
    progress.throwIfCancelled()
    const part = suspects.slice(0, Math.ceil(suspects.length / 2))
    const error = await refusalOf(session, part, () => batchInsert(target, part.length))
    if (error === undefined) suspects = suspects.slice(part.length)
    else if (part.length > 1) suspects = part
    else {
      const { row, cells } = part[0]!
      throw new RowError(messageWithDetail(error), row, sampleOfCells(cells), { cause: error })
    }
  }
  throw batchError // no single row was refused, only all together
}

/** Why the rows were not inserted; undefined when they were. */
async function refusalOf(
  session: PostgresSession,
  rows: readonly ImportRow[],
  sql: () => string,
): Promise<unknown> {
  const insert = { sql: '', params: rows.flatMap(({ cells }) => cells) }
  try {
    insert.sql = sql()
  } catch (error) {
    return error // a name that no table can have
  }
  const { error } = await session.runAll([
    { sql: `SAVEPOINT ${SAVEPOINT}` },
    insert,
    { sql: `RELEASE SAVEPOINT ${SAVEPOINT}` },
  ])
  if (error === undefined) return undefined
  if (error instanceof ConnectionLostError) throw error // no row is at fault
  const undo = await session.runAll([
    { sql: `ROLLBACK TO SAVEPOINT ${SAVEPOINT}` },
    { sql: `RELEASE SAVEPOINT ${SAVEPOINT}` },
  ])
  if (undo.error instanceof ConnectionLostError) throw undo.error
  return error
}
