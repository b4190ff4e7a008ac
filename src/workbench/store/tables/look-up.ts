// Small questions about a table, such as how many rows it has: beside the user's statements where that gives
// the same answer.

import { engineCaps } from '../../../shared/engines/engine-caps'
import type { QueryResult } from '../../../shared/results/query-result'
import { ipc } from '../../base/ipc'
import type { BuiltSql } from './table-page-sql'
import type { Session } from '../session'

/** A role that the user took holds on the primary session alone, and may see fewer rows. */
export function lookUp(
  { activeRole, activeConfig }: Pick<Session, 'activeRole' | 'activeConfig'>,
  { sql, params }: BuiltSql,
  timeoutMs: number,
): Promise<QueryResult> {
  const mustShare = activeRole !== null || !engineCaps(activeConfig?.engine).sideband
  return mustShare
    ? ipc.query.run(sql, params, { internal: true })
    : ipc.query.sideband(sql, params, { timeoutMs })
}
