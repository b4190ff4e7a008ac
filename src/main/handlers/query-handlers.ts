// The statements of the user and of the page's own look-ups, on their way to the database and back.

import { ExplainRequest } from '../../shared/results/explain-request'
import { MAX_RESULT_ROWS } from '../../shared/results/result-bounds'
import { looksLikeWriteSql } from '../../shared/sql/looks-like-write-sql'
import type { AppContext } from '../app-context'
import type { Handlers } from './register-handlers'
import { runAudited, runRecorded, Secrets } from './run-recorded'
import { READ_ONLY_MESSAGE } from './structure-handlers'
import { validated } from './validated'

const MEGABYTE = 1_024 * 1_024
const LONGEST_SIDE_QUERY_MS = 600_000

/** The page then writes the values into the statement and sends it again. */
const NEEDS_WRITTEN_VALUES = /could not determine data type of parameter \$\d+/i

export function queryHandlers(app: AppContext) {
  const { session, settings } = app
  return {
    'ketrel:query:run': async ({ sendRowsAhead }, sent) => {
      const statement = readStatement(sent, 'query')
      const { sql, params, maxRows, internal, isRead, fullNames, isUnlimited, auditSource } =
        statement
      const { foreignKeysOff, isWhole } = statement
      const { transactionMode, resultMaxMegabytes } = settings.read()
      // Options are taken only in their exact form, so a 'true' sent as text counts as false.
      // isRead and fullNames count only for internal statements, and those never begin a
      // transaction by themselves. A limit of 2 megabytes becomes 2097152 bytes, while an unset or
      // zero setting is passed on as it is, not multiplied.
      const request = {
        kind: 'query',
        sql,
        params,
        maxRows: isCount(maxRows) ? Math.min(maxRows, MAX_RESULT_ROWS) : undefined,
        maxBytes: resultMaxMegabytes && resultMaxMegabytes * MEGABYTE,
        autoBegin: internal !== true && transactionMode,
        internal: internal === true,
        isRead: internal === true && isRead === true,
        fullNames: internal === true && fullNames === true,
        isUnlimited: isUnlimited === true,
        foreignKeysOff: foreignKeysOff === true,
        isWhole: isWhole === true,
        rowsAhead: true,
      } as const
      // A function, so that nothing is sent before one of the branches below calls it or hands it
      // on.
      const run = async () =>
        (await session.callWorker(request, 'queryResult', sendRowsAhead)).result
      // Internal statements stay out of the history. Those of the health source go through
      // runAudited; the others run without any record.
      if (request.internal && auditSource === 'health') {
        return runAudited(app, { sql, params, source: auditSource }, run)
      }
      if (request.internal) return run()
      // Any source other than 'ai' is recorded as 'editor', so the page cannot bring in names of
      // its own.
      const source = auditSource === 'ai' ? 'ai' : 'editor'
      // A statement without parameters is never a trial, even if its error has the same wording,
      // since it holds no values that could be written in.
      const isTrial = (error: string) => params !== undefined && NEEDS_WRITTEN_VALUES.test(error)
      const secrets = Secrets.safeParse(statement.secrets).data
      return runRecorded(app, { sql, params, secrets, source, isTrial }, run)
    },
    'ketrel:query:cancel': async () => {
      const { delivered, failed, lacksSession } = await session.callWorker(
        { kind: 'cancel' },
        'cancelled',
      )
      // The order matters: a missing session and a failure are reported before delivered is looked
      // at.
      if (lacksSession) return 'no-session'
      if (failed) return 'failed'
      // Undefined needs its own test, or the next line would report it as 'nothing-running'.
      if (delivered === undefined) return 'unsupported'
      return delivered ? 'sent' : 'nothing-running'
    },

    'ketrel:query:sideband': async (_sender, sent) => {
      // The options left over are used only for the two time limits, and only by reads.
      const { sql, params, isChange, readsTables, ...limits } = readStatement(sent, 'sideband')
      // 700000 becomes 600000, while 0, 1.5 or '500' count as no limit given.
      const limitOf = (ms: unknown) =>
        isCount(ms) ? Math.min(ms, LONGEST_SIDE_QUERY_MS) : undefined
      const timeoutMs = limitOf(limits.timeoutMs)
      const lockTimeoutMs = limitOf(limits.lockTimeoutMs)
      const request = { kind: 'sidebandQuery', sql, params } as const
      if (isChange === true) {
        // Thrown before runAudited is called, so a refused change is not handed to the audit log.
        if (session.isReadOnly) throw new Error(READ_ONLY_MESSAGE)
        return runAudited(app, { sql, params, source: 'health' }, async () => {
          return (await session.callWorker({ ...request, isChange }, 'queryResult')).result
        })
      }
      const read = { ...request, timeoutMs, lockTimeoutMs, readsTables: readsTables === true }
      return (await session.callWorker(read, 'queryResult')).result
    },
    'ketrel:query:cancelAux': async (_sender, runId?: string) => {
      // Without a run id the message leaves the field out altogether.
      const read = typeof runId === 'string' ? { runId } : {}
      await session.callWorker({ kind: 'cancelAux', ...read }, 'cancelled')
    },

    'ketrel:query:explain': async (_sender, sent) => {
      const request = validated(ExplainRequest, sent)
      const { engine } = (await session.origin()) ?? {}
      // Plain EXPLAIN only plans a statement, but ANALYZE really runs it, so only then does a
      // write matter. The engine is undefined if the session has no origin.
      if (request.analyze && session.isReadOnly && looksLikeWriteSql(request.sql, engine)) {
        throw new Error(
          'This connection is read-only — EXPLAIN ANALYZE of a data-changing statement is not allowed.',
        )
      }
      return (await session.callWorker({ kind: 'explain', ...request }, 'queryResult')).result
    },

    'ketrel:txn:begin': () => changeTransaction('beginTxn'),
    'ketrel:txn:commit': () => changeTransaction('commitTxn'),
    'ketrel:txn:rollback': () => changeTransaction('rollbackTxn'),
  } satisfies Handlers

  // The three transaction handlers differ only in the kind they send; each answers with the new
  // state.
  async function changeTransaction(kind: 'beginTxn' | 'commitTxn' | 'rollbackTxn') {
    return (await session.callWorker({ kind }, 'txnState')).state
  }
}

/**
 * Options are unknown on purpose: each has to be checked where it is used, because the page can
 * send anything.
 */
interface SentStatement {
  readonly sql: string
  readonly params: unknown[] | undefined
  readonly [option: string]: unknown
}

/** A bare text is a statement without options. */
function readStatement(sent: unknown, family: 'query' | 'sideband'): SentStatement {
  if (typeof sent === 'string') return { sql: sent, params: undefined }
  if (typeof sent !== 'object' || sent === null || !('sql' in sent)) {
    throw new Error(`invalid ${family} payload`)
  }
  const { sql, params, ...options } = sent as Record<string, unknown>
  if (typeof sql !== 'string') throw new Error('sql must be a string')
  // Parameters that are no array become undefined, so the statement runs as one without any.
  return { ...options, sql, params: Array.isArray(params) ? params : undefined }
}

/**
 * Zero, negative numbers, fractions and numbers sent as text are no counts; the callers then treat
 * the limit as not given.
 */
function isCount(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) > 0
}
