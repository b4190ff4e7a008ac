// Asks the server how it would run a statement or, with ANALYZE, how it did, and undoes what it changed.

import { isSingleSqlStatement } from '../../shared/sql/split-statements'
import { EXPLAIN_NEEDS_ONE_STATEMENT, TRANSACTION_ABORTED } from '../statement-refusals'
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
  read: (explainSql: string) => Promise<Plan>,
): Promise<Plan> {
  const explainSql = buildExplainSql(sql, analyze)
  if (!analyze || session.isGuarded) return sparingTransaction(session, () => read(explainSql))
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

/** A read that the user did not ask for may fail without aborting the transaction that is open. */
export async function sparingTransaction<Outcome>(
  session: PostgresSession,
  read: () => Promise<Outcome>,
): Promise<Outcome> {
  if (session.txnState !== 'active') return read()
  await session.run('SAVEPOINT ketrel_read')
  try {
    return await read()
  } catch (error) {
    await session.run('ROLLBACK TO SAVEPOINT ketrel_read').catch(() => {})
    throw error
  } finally {
    await session.run('RELEASE SAVEPOINT ketrel_read').catch(() => {})
  }
}
