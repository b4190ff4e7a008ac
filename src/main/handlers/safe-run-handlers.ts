// Runs a Safe Run, and records it in the history and the audit log when its changes are kept, with those of
// its statements that were kept.

import { hasCode } from '../../shared/errors/error-code'
import { errorText } from '../../shared/errors/error-text'
import {
  SafeRunFinishRequest,
  SafeRunStartRequest,
  SafeRunUndoRequest,
} from '../../shared/safe-run/safe-run-records'
import { secretHider } from '../../shared/redaction/secret-hider'
import type { AppContext } from '../app-context'
import type { StatementOrigin } from '../session/statement-origin'
import { historySql, recordOfReport, type SafeRunRecord } from '../store/safe-run-record'
import type { Handlers } from './register-handlers'
import { validated } from './validated'

/**
 * What has to be remembered between the start of a run and the decision on it, since the finish
 * request brings only the run's id and the action.
 */
interface PendingRun {
  readonly record: SafeRunRecord
  readonly origin: StatementOrigin | undefined
  readonly hide: (text: string) => string // takes out the values of secret variables
}

/**
 * The three handlers share one pending run: a start sets it, an undo replaces its record, and a
 * finish writes it to the history and the audit log or drops it. Starting alone records nothing.
 */
export function safeRunHandlers({ session, history, audit }: AppContext) {
  let pending: PendingRun | undefined // the latest one; a connection holds no second

  return {
    'ketrel:query:safeRun': async (_sender, sent) => {
      // The secrets are split off here, so they are not part of the request to the worker. They
      // are needed only to build the function that hides them.
      const { secrets, ...request } = validated(SafeRunStartRequest, sent)
      // Taken at the start and kept with the run, because the session may have another connection
      // by the time of the commit.
      const origin = await session.origin()
      if (session.isReadOnly) {
        throw new Error('This connection is read-only — Safe Run is not available.')
      }
      const executedAt = Date.now()
      const started = await session.callWorker(
        { kind: 'safeRunStart', ...request },
        'safeRunReport',
      )
      const hide = secretHider(secrets, origin?.engine)
      // Set only after the worker has answered, so a failed start leaves the previous run in
      // place. A successful one replaces it, and finishing the older run then records nothing.
      pending = { record: recordOfReport(started.report, request.sql, executedAt), origin, hide }
      return started.report
    },

    'ketrel:query:safeRunUndo': async (_sender, sent) => {
      const { runId } = validated(SafeRunUndoRequest, sent)
      const request = { kind: 'safeRunUndoLast', runId } as const
      const { result } = await session.callWorker(request, 'safeRunUndone')
      const run = pendingRun(runId)
      if (!run) return result
      const { record } = run
      const { sql, executedAt } = record
      // The new record keeps the SQL and the start time of the old one. Without a report the run
      // is forgotten, and finishing it later leaves no row.
      pending = result.report
        ? { ...run, record: recordOfReport(result.report, sql, executedAt, record) }
        : undefined
      return result
    },

    'ketrel:query:safeRunFinish': async (_sender, sent) => {
      const { runId, action } = validated(SafeRunFinishRequest, sent)
      // Looked up before the worker is asked, so the run can still be recorded if another start
      // replaces it during the wait.
      const run = pendingRun(runId)
      try {
        const request = { kind: 'safeRunFinish', runId, action } as const
        const { outcome } = await session.callWorker(request, 'safeRunDone')
        if (run && outcome.outcome === 'committed') record(run)
        forget(runId)
        return outcome
      } catch (failure) {
        // The run stays pending, so that a later commit of it can still be recorded.
        if (hasCode(failure, 'SAFE_RUN_STILL_OPEN')) throw failure
        // A commit that failed may still have taken effect, so it is recorded with its error. A
        // failed rollback leaves no row.
        if (run && action !== 'rollback') record(run, errorText(failure))
        forget(runId)
        throw failure
      }
    },
  } satisfies Handlers

  // Compares the ids, so that a late request for an older run can't touch the record of the latest
  // one.
  function pendingRun(runId: string): PendingRun | undefined {
    return pending?.record.runId === runId ? pending : undefined
  }

  function forget(runId: string): void {
    if (pendingRun(runId)) pending = undefined
  }

  // Writes one history row for the whole run but one audit row for each statement: two statements
  // that affected 2 and 3 rows give a rowCount of 5 in the history and two audit rows. A failure
  // is put on every audit row in place of its count.
  function record({ record, origin, hide }: PendingRun, failure?: string): void {
    const error = failure === undefined ? undefined : hide(failure)
    const { statements, scripted, executedAt } = record
    history.recordHistory({
      connectionId: origin?.connectionId ?? null,
      sql: hide(historySql(record)),
      rowCount: statements.reduce((sum, { affected }) => sum + affected, 0),
      durationMs: null,
      error: error ?? null,
      executedAt,
    })
    // Includes the time that the user took to decide, as it counts from the start of the run.
    const sinceStart = Date.now() - executedAt
    const rows = statements.map(({ sql, affected, durationMs }) => ({
      sql: hide(sql),
      source: 'safe-run' as const,
      ts: executedAt,
      ...(error === undefined
        ? { affectedRows: affected, durationMs: scripted ? durationMs : sinceStart }
        : { error, durationMs: sinceStart }),
    }))
    audit.recordAuditStatements(origin, rows)
  }
}
