// What became of a change that was stopped? Most tables undo it. Those of MyISAM, Aria and some other engines cannot,
// and keep what was written until then.

import { MYSQL } from '../../shared/engines/sql-dialect'
import { hasCode } from '../../shared/errors/error-code'
import { errorWithLoss } from '../../shared/errors/loss'
import { looksLikeWriteSql } from '../../shared/sql/looks-like-write-sql'
import { sqlSkeleton } from '../../shared/sql/sql-skeleton'
import type { MysqlSession } from './session'

const MOST_NAMES = 200

/** Returns the error to report for a statement that failed. */
export async function stoppedChange(
  session: MysqlSession,
  sql: string,
  error: unknown,
): Promise<unknown> {
  const isCancelled = hasCode(error, 'STATEMENT_CANCELLED')
  if (!isCancelled && !hasCode(error, 'STATEMENT_TIMED_OUT')) return error
  if (!looksLikeWriteSql(sql, 'mysql')) return error
  const tables = await tablesWithoutUndo(session, sql)
  if (tables.length === 0) return error
  const reason = isCancelled ? 'Cancelled.' : 'The time limit was reached.'
  const message = `${reason} What was written to ${tables.join(', ')} until then stays: such a table cannot undo a change.`
  return errorWithLoss(message, 'maybe-applied', { cause: error })
}

/** Any word of the statement may name one, but an INSERT only reads what stands behind its SELECT. */
async function tablesWithoutUndo(session: MysqlSession, sql: string): Promise<string[]> {
  const changing = sqlSkeleton(sql, 'mysql').replace(/^((?:insert|replace)\b.*?)\bselect\b.*/, '$1')
  const words = changing.matchAll(/`((?:[^`]|``)+)`|[\p{L}_$][\p{L}\p{N}_$]*/gu)
  const names = new Set<string>()
  for (const [word, quoted] of words) {
    names.add(MYSQL.literal(quoted?.replaceAll('``', '`') ?? word))
    if (names.size === MOST_NAMES) break
  }
  const list = [...names].join(', ')
  const question = `SELECT table_name FROM information_schema.tables JOIN information_schema.engines USING (engine)
    WHERE (table_schema = DATABASE() OR table_schema IN (${list})) AND table_name IN (${list})
      AND table_type = 'BASE TABLE' AND transactions <> 'YES'`
  const { rows } = await session.run(question).catch(() => ({ rows: [] }))
  return rows.map(([name]) => String(name))
}
