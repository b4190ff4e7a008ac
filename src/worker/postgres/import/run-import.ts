// Reads a file into a table, or runs it when it holds SQL: all of it or nothing.

import { stat } from 'node:fs/promises'
import { dateOrderOf } from '../../../shared/imports/iso-dates'
import type { ImportJobSpec, ImportResult } from '../../../shared/imports/import-job'
import { messageWithDetail, serverErrorText } from '../../message-with-detail'
import { ImportProgress, type ImportHooks } from '../../imports/import-progress'
import { readRows } from '../../imports/read-rows'
import { RowError } from '../../imports/row-error'
import { TextFile } from '../../imports/text-file'
import { whileDiskAnswers } from '../../while-disk-answers'
import { TRANSACTION_ABORTED } from '../../statement-refusals'
import { TRANSACTION_OPEN } from '../apply-ddl'
import { AtomicChange } from '../atomic-change'
import { reportedSetting } from '../reported-settings'
import type { PostgresSession } from '../session'
import { baseTypes } from './base-types'
import { continueNumbering } from './continue-numbering'
import { insertRows } from './insert-rows'
import { jsonCellKinds } from './json-cell-kinds'
import { runSqlFile } from './run-sql-file'

type Outcome = Omit<ImportResult, 'jobId'>

/** Runs the import. Every failure is reported in the result, and none is thrown. */
export async function runImport(
  session: PostgresSession,
  job: ImportJobSpec,
  hooks: ImportHooks,
): Promise<Outcome> {
  // Answers for whatever goes wrong before the transaction is begun, so there is nothing to undo
  // and both counts are 0.
  const refuse = (message: string) => ({
    ok: false,
    rowsRead: 0,
    rowsImported: 0,
    error: { message },
  })
  // The import must be a transaction of its own to be all or nothing, so it does not start inside
  // one that is open or has failed.
  if (session.txnState === 'active') return refuse(TRANSACTION_OPEN)
  if (session.txnState === 'error') return refuse(TRANSACTION_ABORTED)
  const isCancelled = () => hooks.isCancelled()
  let totalBytes: number
  try {
    // The size is the total that progress is measured against. Asking for it here also finds a
    // missing file before the server is involved.
    totalBytes = (await whileDiskAnswers(stat(job.filePath), isCancelled)).size
  } catch (error) {
    return refuse(`Cannot read the file: ${messageWithDetail(error)}`)
  }

  const file = new TextFile(job.filePath, isCancelled)
  const progress = new ImportProgress(hooks, file, totalBytes)
  const leftOut = new Set<string>()
  // Reads the counters at the moment of the call, so call it only when the work has ended. A
  // failed import reports 0 rows imported, because they were rolled back, but keeps rowsRead.
  const outcome = (ok: boolean): Outcome => {
    const { rowsRead, rowsImported, statements } = progress
    return {
      ok,
      rowsRead,
      rowsImported: ok ? rowsImported : 0,
      ...(statements !== undefined && { statements }),
      ...(ok && leftOut.size > 0 && { leftOut: [...leftOut] }),
    }
  }
  // Stays undefined when begin itself fails, and then there is nothing to undo.
  let change: AtomicChange | undefined
  let numbering: Outcome['numbering']
  try {
    change = await AtomicChange.begin(session, 'ketrel_import')
    for (const statement of job.preStatements) await session.run(statement)
    if (job.format === 'sql') await runSqlFile(session, file.chunks(), progress, leftOut)
    else {
      // Comes after the preStatements, since those may create or change the table whose types are
      // read here.
      const types = await baseTypes(session, job)
      const kinds = {
        types,
        json: jsonCellKinds(types),
        dateOrder: dateOrderOf(reportedSetting(session.client, 'DateStyle')),
      }
      const rows = readRows(job, file.chunks(), kinds, leftOut)
      await insertRows(session, job, rows, progress)
      numbering = await continueNumbering(session, job)
    }
    // The last point at which a cancel can still take the rows back: after keep they are
    // committed.
    progress.throwIfCancelled()
    await change.keep()
    progress.report()
    return { ...outcome(true), ...(numbering && { numbering }) }
  } catch (error) {
    await change?.undoQuietly()
    // Asked before the cancel check: when the commit's outcome is unknown, neither "cancelled" nor
    // a plain failure would be true.
    if (change?.mayBeCommitted) {
      const message =
        `${serverErrorText(error)}. This was during the commit, so check whether the rows are there ` +
        'before you import them again.'
      return { ...outcome(false), error: { message, mayBeCommitted: true } }
    }
    // After a cancel, the error is taken as its consequence and is not shown.
    if (hooks.isCancelled()) return { ...outcome(false), cancelled: true }
    return { ...outcome(false), error: failureOf(error) }
  } finally {
    file.close()
  }
}

function failureOf(error: unknown): ImportResult['error'] {
  // The client's own words for a statement after its end, as when the user goes to another connection.
  if (messageWithDetail(error).includes('Client was closed')) {
    return { message: 'The connection was closed while the import was running.' }
  }
  // Only a RowError knows its row and sample, so other errors give just their message.
  if (!(error instanceof RowError)) return { message: messageWithDetail(error) }
  const { message, row, sample } = error
  return { message, row, ...(sample !== undefined && { sample }) }
}
