// Runs small queries about a table, such as a count of its rows. They run beside the user's statements where
// that has the same result.

import { engineCaps } from '../../../shared/engines/engine-caps'
import type { QueryResult } from '../../../shared/results/query-result'
import { ipc } from '../../base/ipc'
import type { BuiltSql } from './table-page-sql'
import type { Session } from '../session'

/**
 * Uses the primary session while the user has taken another role: the role holds only there, and may see fewer rows.
 */
export function lookUp(
  { activeRole, activeConfig }: Pick<Session, 'activeRole' | 'activeConfig'>,
  { sql, params }: BuiltSql,
  timeoutMs: number,
): Promise<QueryResult> {
  const mustShare = activeRole !== null || !engineCaps(activeConfig?.engine).sideband
  return mustShare
    ? ipc.query.run(sql, params, { internal: true })
    : ipc.query.sideband(sql, params, { timeoutMs, readsTables: true })
}
