// What became of a statement that was stopped? Nothing is rolled back here, and a change of stored rows goes on
// in the background, whoever waits for it.

import { hasCode } from '../../shared/errors/error-code'
import { withNotices } from '../../shared/errors/failure-notices'
import { errorWithLoss } from '../../shared/errors/loss'
import { leadingKeyword } from '../../shared/sql/sql-skeleton'

const GOES_ON = {
  severity: 'WARNING',
  message: 'The server goes on with this statement, since the account may not stop it.',
}

/**
 * Returns the error to report for a statement. `changes` says that it returns no rows, and `isToldToStop` that the
 * server took the request to stop.
 */
export function stoppedStatement(
  error: unknown,
  { sql, changes, isToldToStop }: { sql: string; changes: boolean; isToldToStop: boolean },
): unknown {
  const isCancelled = hasCode(error, 'STATEMENT_CANCELLED')
  if (!isCancelled && !hasCode(error, 'STATEMENT_TIMED_OUT')) return error
  if (!changes) return isToldToStop ? error : withNotices(error, [GOES_ON])
  const reason = isCancelled ? 'Cancelled.' : 'The time limit was reached.'
  const left = background(sql) ?? (isToldToStop ? whatIsLeft(sql) : GOES_ON.message)
  return errorWithLoss(`${reason} ${left}`, 'maybe-applied', { cause: error })
}

function background(sql: string): string | undefined {
  switch (leadingKeyword(sql, 'clickhouse')) {
    case 'delete':
      return 'The server goes on deleting in the background, and what is deleted stays deleted.'
    case 'alter':
    case 'update':
      return 'The server goes on with the change in the background, and what is changed stays so.'
    default:
      return undefined
  }
}

function whatIsLeft(sql: string): string {
  return /^(?:insert|with)$/.test(leadingKeyword(sql, 'clickhouse'))
    ? 'Rows that were inserted until then may have stayed: running it again could double them.'
    : 'The server may have carried out a part of it.'
}
