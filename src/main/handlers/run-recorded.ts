// Every statement that a user runs by itself leaves a row in the history and, where the connection is
// audited, one in the audit log: with its rows and time, or with its error.

import type { AuditSource } from '../../shared/audit/audit-log'
import { errorText } from '../../shared/errors/error-text'
import type { QueryResultInTransit } from '../../shared/results/packed-rows'
import type { AppContext } from '../app-context'

interface RecordedStatement {
  readonly sql: string
  readonly source: AuditSource
  /**
   * Whether to leave out a failure that the user never hears of, because the statement
   * is sent again in another form.
   */
  readonly isTrial?: (message: string) => boolean
}

export async function runRecorded(
  { session, history, audit }: Pick<AppContext, 'session' | 'history' | 'audit'>,
  { sql, source, isTrial = () => false }: RecordedStatement,
  run: () => Promise<QueryResultInTransit>,
): Promise<QueryResultInTransit> {
  const executedAt = Date.now()
  const origin = await session.origin()
  const connectionId = origin?.connectionId ?? null
  try {
    const result = await run()
    const { rowCount, durationMs } = result
    history.recordHistory({ connectionId, sql, rowCount, durationMs, error: null, executedAt })
    const statement = { sql, source, affectedRows: rowCount, durationMs, ts: executedAt }
    audit.recordAuditStatements(origin, [statement])
    return result
  } catch (failure) {
    const error = errorText(failure)
    if (isTrial(error)) throw failure
    const outcome = { rowCount: null, durationMs: null, error }
    history.recordHistory({ connectionId, sql, executedAt, ...outcome })
    const durationMs = Date.now() - executedAt
    audit.recordAuditStatements(origin, [{ sql, source, error, durationMs, ts: executedAt }])
    throw failure
  }
}

/** Audits what the user does by a button of its own. It is not in the history, where only statements belong. */
export async function runAudited<Answer>(
  { session, audit }: Pick<AppContext, 'session' | 'audit'>,
  { sql, source }: Pick<RecordedStatement, 'sql' | 'source'>,
  run: () => Promise<Answer>,
): Promise<Answer> {
  const origin = await session.origin()
  const ts = Date.now()
  const record = (error?: string) =>
    audit.recordAuditStatements(origin, [{ sql, source, error, durationMs: Date.now() - ts, ts }])
  try {
    const answer = await run()
    record()
    return answer
  } catch (failure) {
    record(errorText(failure))
    throw failure
  }
}
