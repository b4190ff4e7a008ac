// Every statement that a user runs by itself leaves a row in the history and, where the connection is
// audited, one in the audit log: with its rows and time, or with its error.

import { z } from 'zod'
import type { AuditSource } from '../../shared/audit/audit-log'
import { dialectFor } from '../../shared/engines/sql-dialect'
import { translatePlaceholders } from '../../shared/engines/translate-placeholders'
import { errorText } from '../../shared/errors/error-text'
import { secretHider } from '../../shared/redaction/secret-hider'
import { knownRowCount } from '../../shared/results/known-row-count'
import type { QueryResultInTransit } from '../../shared/results/packed-rows'
import { sqlReading } from '../../shared/sql/sql-reading'
import type { AppContext } from '../app-context'

/** Values that no record may hold, by the names of their variables. */
export const Secrets = z.record(z.string().regex(/^\w+$/), z.string().min(1))
type Secrets = z.infer<typeof Secrets>

interface RecordedStatement {
  readonly sql: string
  readonly params?: readonly unknown[] | undefined // the values of $1, $2, …
  readonly secrets?: Secrets | undefined
  readonly source: AuditSource
  /**
   * Whether to leave out a failure that the user never hears of, because the statement
   * is sent again in another form.
   */
  readonly isTrial?: (message: string) => boolean
}

export async function runRecorded(
  { session, history, audit }: Pick<AppContext, 'session' | 'history' | 'audit'>,
  { source, isTrial = () => false, ...statement }: RecordedStatement,
  run: () => Promise<QueryResultInTransit>,
): Promise<QueryResultInTransit> {
  const executedAt = Date.now()
  const origin = await session.origin()
  const connectionId = origin?.connectionId ?? null
  const sql = asItRan(statement, origin?.engine)
  try {
    const result = await run()
    const { durationMs } = result
    const affectedRows = knownRowCount(result, origin?.engine)
    const outcome = { rowCount: affectedRows ?? null, durationMs, error: null }
    history.recordHistory({ connectionId, sql, executedAt, ...outcome })
    const audited = { sql, source, affectedRows, durationMs, ts: executedAt }
    audit.recordAuditStatements(origin, [audited])
    return result
  } catch (failure) {
    if (isTrial(errorText(failure))) throw failure
    // The server may quote a value that it could not read.
    const error = secretHider(statement.secrets, origin?.engine)(errorText(failure))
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
  { source, ...statement }: Omit<RecordedStatement, 'isTrial'>,
  run: () => Promise<Answer>,
): Promise<Answer> {
  const origin = await session.origin()
  const sql = asItRan(statement, origin?.engine)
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

/**
 * The statement with its values written in. Without them nobody could see which rows it was about, nor run
 * it again. A secret stays the variable that it was, and is asked for again.
 */
function asItRan(
  { sql, params = [], secrets }: Pick<RecordedStatement, 'sql' | 'params' | 'secrets'>,
  engine: string | undefined,
): string {
  const { literal } = dialectFor(engine)
  const hide = secretHider(secrets, engine)
  if (params.length === 0) return hide(sql)
  try {
    const options = { reading: sqlReading(engine), inline: literal }
    return hide(translatePlaceholders(sql, params, options).sql)
  } catch {
    return hide(sql) // it has more placeholders than values, and the server says so
  }
}
