// Runs the statements of a SQL file in the import's own transaction.

import { ConnectionLostError } from '../../../shared/errors/connection-lost'
import { READ_HEADS } from '../../../shared/sql/looks-like-write-sql'
import { settingOfDump, settingsUnknownTo } from '../../../shared/sql/settings-of-dumps'
import { splitSqlStatementRanges } from '../../../shared/sql/split-statements'
import { codeStart } from '../../../shared/sql/sql-reading'
import { sqlSkeleton } from '../../../shared/sql/sql-skeleton'
import { unsupportedStatementReason } from '../../../shared/sql/unsupported-statement-reason'
import { messageWithDetail } from '../../message-with-detail'
import type { ImportProgress } from '../../imports/import-progress'
import { RowError, sampleOfText } from '../../imports/row-error'
import type { PostgresSession } from '../session'
import { withLocalSettings } from './local-settings'

const DISCARDED_BATCH_ROWS = 1_000

export async function runSqlFile(
  session: PostgresSession,
  chunks: AsyncIterable<string>,
  progress: ImportProgress,
  leftOut: Set<string>, // gets the settings of dumps that the server does not know
): Promise<void> {
  const unknownSettings = settingsUnknownTo(Math.trunc(session.serverVersion / 10_000) || null)
  const run = async (text: string) => {
    const setting = settingOfDump(text.slice(codeStart(text)))
    if (setting !== undefined && unknownSettings.includes(setting)) leftOut.add(setting)
    else await runStatement(session, text, progress)
  }
  progress.statements = 0
  let text = ''
  let splitAgainAt = 0
  for await (const chunk of chunks) {
    text += chunk
    // A statement of many pieces is not searched anew for its end with each of them.
    if (text.length >= splitAgainAt) {
      const ranges = splitSqlStatementRanges(text)
      const last = ranges.pop() // it may go on in the next piece
      for (const { text } of ranges) await run(text)
      if (last) text = text.slice(last.start)
      splitAgainAt = 2 * text.length
    }
    progress.step()
  }
  for (const range of splitSqlStatementRanges(text)) await run(range.text)
}

async function runStatement(
  session: PostgresSession,
  sql: string,
  progress: ImportProgress,
): Promise<void> {
  progress.step()
  const { statements = 0 } = progress
  const fail = (message: string, cause?: unknown) =>
    new RowError(message, statements + 1, sampleOfText(sql), { cause })

  const word = /^[a-z]+/i.exec(sql.slice(codeStart(sql)))?.[0].toLowerCase() ?? ''
  if (CONTROL_HEADS.has(word)) {
    const skeleton = sqlSkeleton(sql)
    if (NEEDLESS.test(skeleton)) return
    const control = FORBIDDEN.find(({ pattern }) => pattern.test(skeleton))?.name
    if (control) throw fail(`Transaction control (${control}) is not allowed in an imported file`)
  }
  const reason = unsupportedStatementReason(sql)
  if (reason !== null) throw fail(reason)

  try {
    const statement = session.open(withLocalSettings(sql))
    const batchRows = READ_HEADS.has(word) ? DISCARDED_BATCH_ROWS : undefined
    let returned = 0
    let batch
    do {
      batch = await statement.read(batchRows)
      returned += batch.rows.length + batch.droppedRows
    } while (!batch.completed)
    const { command, rowCount = 0 } = batch.completed
    // CREATE TABLE AS calls itself a SELECT too, but stores its rows.
    progress.rowsImported += command === 'SELECT' ? rowCount - returned : rowCount
  } catch (error) {
    throw error instanceof ConnectionLostError ? error : fail(messageWithDetail(error), error)
  }
  progress.statements = progress.rowsRead = statements + 1
}

const CONTROL_HEADS = new Set([
  ...['begin', 'start', 'commit', 'end', 'rollback', 'abort', 'prepare', 'set'],
])

// The import is one transaction whether or not the file asks for one, and no other follows it.
const NEEDLESS = /^(?:begin|start|commit(?! prepared)|end|set session characteristics)\b/

const FORBIDDEN = [
  { pattern: /^(?:rollback|abort)\b/, name: 'ROLLBACK' },
  { pattern: /^prepare transaction\b/, name: 'PREPARE TRANSACTION' },
]
