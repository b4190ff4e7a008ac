// What a refused statement does to the open transaction. A failure is told without the session's state,
// and the engines differ: some accept nothing but a rollback afterwards, the others go on.

import type { TxnState } from '../../shared/history/txn-state'
import { isTxnExemptSql } from '../../shared/sql/is-txn-exempt-sql'
import { leadingKeyword } from '../../shared/sql/sql-skeleton'

export interface FailedStatement {
  readonly sql: string
  readonly engine: string | undefined
  readonly txnState: TxnState // before it
  readonly transactionMode: boolean
}

export function txnStateAfterFailure(failed: FailedStatement): TxnState {
  const { sql, engine = 'postgres', txnState, transactionMode } = failed
  if (engine !== 'postgres' && engine !== 'duckdb') return txnState
  // A refused COMMIT ends the transaction all the same.
  if (/^(?:commit|end)$/.test(leadingKeyword(sql, engine))) return 'none'
  const hadTransaction = txnState !== 'none' || (transactionMode && !isTxnExemptSql(sql, engine))
  return hadTransaction ? 'error' : 'none'
}
