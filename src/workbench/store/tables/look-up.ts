// Runs small queries about a table, such as a count of its rows. They run beside the user's statements where
// that has the same result.

import { engineCaps } from '../../../shared/engines/engine-caps'
import type { QueryResult } from '../../../shared/results/query-result'
import { ipc } from '../../base/ipc'
import type { BuiltSql } from './table-page-sql'
import type { Session } from '../session/session'

/**
 * Uses the primary session while the user has taken another role, which holds only there and may see fewer rows, and
 * within a transaction, whose changes no other session sees.
 */
export function lookUp(
  { activeRole, activeConfig, txnState }: Pick<Session, 'activeRole' | 'activeConfig' | 'txnState'>,
  { sql, params }: BuiltSql,
  timeoutMs: number,
): Promise<QueryResult> {
  const isApart = activeRole === null && txnState !== 'active'
  return isApart && engineCaps(activeConfig?.engine).sideband
    ? ipc.query.sideband(sql, params, { timeoutMs, readsTables: true })
    : ipc.query.run(sql, params, { internal: true })
}
