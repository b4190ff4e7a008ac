// Asks the server how it would run a statement or, with ANALYZE, how it did, and undoes what it changed.

import { isSingleSqlStatement } from '../../shared/sql/split-statements'
import { EXPLAIN_NEEDS_ONE_STATEMENT, TRANSACTION_ABORTED } from '../statement-refusals'
import { insistently } from './atomic-change'
import type { Frame } from './guarded-run'
import type { PostgresSession } from './session'

export function buildExplainSql(sql: string, analyze: boolean): string {
  const statement = sql.trim().replace(/;\s*$/, '')
  if (!isSingleSqlStatement(statement)) throw new Error(EXPLAIN_NEEDS_ONE_STATEMENT)
  const options = analyze ? 'ANALYZE, BUFFERS, VERBOSE, FORMAT JSON' : 'VERBOSE, FORMAT JSON'
  return `EXPLAIN (${options}) ${statement}`
}

export async function runExplain<Plan>(
  session: PostgresSession,
  sql: string,
  analyze: boolean,
  read: (explainSql: string, frame?: Frame) => Promise<Plan>,
): Promise<Plan> {
  const explainSql = buildExplainSql(sql, analyze)
  if (!analyze || session.isGuarded) {
    return sparingTransaction(session, (frame) => read(explainSql, frame))
  }
  const { txnState } = session
  if (txnState === 'error') throw new Error(TRANSACTION_ABORTED)
  const isNested = txnState === 'active'
  await session.run(isNested ? 'SAVEPOINT ketrel_explain' : 'BEGIN')
  try {
    return await read(explainSql)
  } finally {
    const undo = isNested
      ? ['ROLLBACK TO SAVEPOINT ketrel_explain', 'RELEASE SAVEPOINT ketrel_explain']
      : ['ROLLBACK']
    for (const step of undo) await session.run(step).catch(() => {}) // only a dead session refuses
  }
}

/**
 * A read that the user did not ask for may fail without aborting the transaction that is open. It has to send the frame
 * along, unless it is undefined.
 */
export async function sparingTransaction<Outcome>(
  session: PostgresSession,
  read: (frame: Frame | undefined) => Promise<Outcome>,
): Promise<Outcome> {
  if (session.txnState !== 'active') return read(undefined)
  try {
    return await read({
      before: [{ sql: 'SAVEPOINT ketrel_read' }],
      after: [{ sql: 'RELEASE SAVEPOINT ketrel_read' }],
    })
  } catch (error) {
    // Without an answer of the server there is no such savepoint, and to go back to it would abort the transaction.
    if (session.isAborted) {
      await insistently(async () => {
        await session.run('ROLLBACK TO SAVEPOINT ketrel_read')
        await session.run('RELEASE SAVEPOINT ketrel_read')
      }).catch(() => {})
    }
    throw error
  }
}
