// A change that waits for the user's decision. Its transaction stays open on the primary session, which
// nothing else may use meanwhile, until the user commits or rolls back or the time for it is over.

import { ConnectionLostError } from '../../../shared/errors/connection-lost'
import { errorWithCode } from '../../../shared/errors/error-code'
import { withNotices } from '../../../shared/errors/failure-notices'
import {
  SAFE_RUN_DEFAULT_TIMEOUT_SEC,
  SAFE_RUN_ROW_CAP,
  SAFE_RUN_STILL_OPEN,
  type SafeRunBodyFields,
  type SafeRunFinishRequest,
  type SafeRunOutcome,
  type SafeRunReport,
  type SafeRunStartRequest,
  type SafeRunUndoResult,
} from '../../../shared/safe-run/safe-run-records'
import { looksLikeWriteSql } from '../../../shared/sql/looks-like-write-sql'
import { parseDml } from '../../../shared/sql/parse-dml'
import { planSafeRunScript } from '../../../shared/sql/plan-safe-run-script'
import { splitSqlStatements } from '../../../shared/sql/split-statements'
import { AtomicChange } from '../atomic-change'
import type { PostgresConnection, PrimaryHolder } from '../connection'
import { withFailureDetails } from '../failure-details'
import type { PostgresSession } from '../session'
import type { InnerStatement } from '../statement'
import { runStatement } from './run-statement'
import { CANCELLED_MESSAGE, doneSteps, runScript, scriptBody, undoLastStep } from './script'
import type { Script } from './script'

// The server ends the transaction by itself this much after our own timer. On a dead line our rollback
// never arrives, and the rows would stay locked for hours.
const SERVERS_MARGIN_MS = 30_000

const READ_ONLY_MESSAGE =
  'Read-only connection: Safe Run is not allowed. Edit the connection to turn off read-only.'
const ABORTED_MESSAGE =
  'The current transaction has failed (aborted). Roll it back before running a Safe Run.'
const NOT_PENDING_MESSAGE =
  'No Safe Run is pending: it may have timed out or the connection changed.'

/** The run that holds the primary session. */
interface HeldRun extends PrimaryHolder {
  readonly runId: string
  readonly timeoutSec: number
  state: 'starting' | 'waiting' | 'undoing' | 'ending'
  isCancelled: boolean
  change: AtomicChange | undefined
  usersIdleLimit: string | undefined // the limit of the user's transaction, if the run is a part of one
  script: Script | undefined
  expiresAt: number
  timer: NodeJS.Timeout | undefined
}

export class SafeRuns {
  #held: HeldRun | undefined
  /**
   * How the latest run ended, if the user did not end it. A decision that comes too late gets this answer.
   */
  #unaskedEnd: SafeRunOutcome | undefined
  /** The rollback of a run whose time is over, while it is on its way. */
  #expiry: Promise<void> | undefined

  constructor(private readonly connection: PostgresConnection) {}

  start(
    runId: string,
    { sql, connectionGen, timeoutSec, explain = false }: SafeRunStartRequest,
  ): Promise<SafeRunReport> {
    return this.connection.writeOnPrimary('Safe Run', connectionGen, async (primary) => {
      if (this.connection.config?.readOnly) throw new Error(READ_ONLY_MESSAGE)
      this.#unaskedEnd = undefined
      const run = this.#hold(runId, timeoutSec ?? SAFE_RUN_DEFAULT_TIMEOUT_SEC)
      try {
        const body = await this.#execute(run, primary, sql, explain)
        if (this.#held !== run) throw new ConnectionLostError('the change was rolled back')
        run.state = 'waiting'
        run.expiresAt = Date.now() + run.timeoutSec * 1_000
        this.#armTimer(run)
        return this.#report(run, body)
      } catch (error) {
        this.#release(run)
        throw withNotices(withFailureDetails(error), this.connection.notices.take())
      }
    })
  }

  async finish(runId: string, action: SafeRunFinishRequest['action']): Promise<SafeRunOutcome> {
    // The page's countdown ends in the same moment as ours, and it asks for the same rollback.
    if (this.#expiry) await this.#expiry
    const run = this.#held
    if (run?.runId !== runId) {
      if (this.#unaskedEnd?.runId !== runId) throw new Error(NOT_PENDING_MESSAGE)
      return { ...this.#unaskedEnd, txnState: this.connection.txnState }
    }
    if (run.state === 'ending') throw new Error('This Safe Run is already ending.')
    if (run.state === 'undoing') refuse('This Safe Run is busy undoing a statement.')
    const failedAt = run.script?.failedAt ?? null
    if (action === 'commit' && failedAt !== null) {
      refuse(
        `The script stopped at statement ${failedAt}. Nothing was committed. ` +
          'Roll back, or commit only the statements that succeeded.',
      )
    }
    if (action === 'commitPartial' && failedAt === null) {
      refuse('Only a script that stopped at a failed statement is committed in part.')
    }
    if (action !== 'rollback' && run.script && doneSteps(run.script).length === 0) {
      refuse('No statement is pending, so there is nothing to commit.')
    }

    run.state = 'ending'
    clearTimeout(run.timer)
    try {
      const primary = await this.connection.checkOut()
      if (action === 'rollback') await run.change?.undo()
      else {
        if (run.usersIdleLimit !== undefined) {
          const { error } = await primary.runAll(limitIdleTime(primary, run.usersIdleLimit))
          if (error !== undefined) throw error
        }
        await run.change?.keep()
      }
    } catch (error) {
      await run.change?.undoQuietly()
      throw error
    } finally {
      this.#release(run)
    }
    return {
      runId,
      outcome: action === 'rollback' ? 'rolledBack' : 'committed',
      reason: 'user',
      txnState: this.connection.txnState,
    }
  }

  /** Undoes the last statement of a script that ran. With the only one, the whole run ends. */
  async undoLast(runId: string): Promise<SafeRunUndoResult> {
    const run = this.#held
    if (run?.runId !== runId) throw new Error(NOT_PENDING_MESSAGE)
    const { script } = run
    if (!script) refuse('Undo is for Safe Run scripts of several statements.')
    if (run.state !== 'waiting') refuse('This Safe Run is busy.')
    const pending = doneSteps(script).length
    if (pending === 0) refuse('There is no statement to undo.')
    if (pending === 1) return { report: null, outcome: await this.finish(runId, 'rollback') }

    run.state = 'undoing'
    clearTimeout(run.timer)
    try {
      await this.connection.checkOut()
      await undoLastStep(script)
    } finally {
      run.state = 'waiting'
      if (this.#held === run) this.#armTimer(run)
    }
    return { report: this.#report(run, scriptBody(script)), outcome: null }
  }

  #hold(runId: string, timeoutSec: number): HeldRun {
    const run: HeldRun = {
      runId,
      timeoutSec,
      state: 'starting',
      isCancelled: false,
      change: undefined,
      usersIdleLimit: undefined,
      script: undefined,
      expiresAt: 0,
      timer: undefined,
      get tellsLoss() {
        return this.state === 'waiting'
      },
      onCancel: () => {
        run.isCancelled ||= run.state === 'starting'
      },
      onConnectionEnd: () => {
        this.#release(run)
        // What became of a COMMIT on its way is not known.
        if (!run.change?.mayBeCommitted) this.#endUnasked(run, 'disconnect')
      },
    }
    this.#held = run
    this.connection.holder = run
    return run
  }

  #release(run: HeldRun): void {
    clearTimeout(run.timer)
    if (this.#held === run) this.#held = undefined
    if (this.connection.holder === run) this.connection.holder = undefined
  }

  async #execute(
    run: HeldRun,
    session: PostgresSession,
    sql: string,
    explain: boolean,
  ): Promise<SafeRunBodyFields> {
    const plan = planSafeRunScript(sql)
    const isScript = plan.ok ? plan.statements.length > 1 : splitSqlStatements(sql).length > 1
    if (isScript && !plan.ok) throw new Error(plan.message)
    const single = parseDml(sql)
    if (!isScript) assertChangesData(single)
    if (session.txnState === 'error') throw new Error(ABORTED_MESSAGE)

    const { connection } = this
    const how = { connection, session, explain, isCancelled: () => run.isCancelled }
    const limit = limitIdleTime(session, `${run.timeoutSec * 1_000 + SERVERS_MARGIN_MS}`)
    const change = await AtomicChange.begin(session, 'ketrel_safe_run', [WHOSE_PROCESS, ...limit])
    run.change = change
    try {
      const limitBefore = change.outcomesAlong[1]?.rows[0]?.[0] as string | null | undefined
      if (change.isNested) run.usersIdleLimit = limitBefore ?? undefined
      let body: SafeRunBodyFields
      if (isScript && plan.ok) {
        run.script = await runScript(how, sql, plan.statements)
        body = scriptBody(run.script)
      } else body = await runStatement(how, single, { rows: SAFE_RUN_ROW_CAP })
      // The cancel came too late for the last statement, yet nobody waits for the review.
      if (run.isCancelled) throw new Error(CANCELLED_MESSAGE)
      return body
    } catch (error) {
      await change.undoQuietly()
      throw error
    }
  }

  #report(run: HeldRun, body: SafeRunBodyFields): SafeRunReport {
    const { runId, timeoutSec, expiresAt, change } = run
    const nested = change?.isNested ?? false
    const pid = Number(change?.outcomesAlong[0]?.rows[0]?.[0])
    const { txnState } = this.connection
    return { runId, nested, ...(pid && { pid }), ...body, expiresAt, timeoutSec, txnState }
  }

  /** An undo stops the timer meanwhile, and does not make the time for the review any longer. */
  #armTimer(run: HeldRun): void {
    const expire = () => {
      this.#expiry = this.#expire(run).finally(() => (this.#expiry = undefined))
    }
    run.timer = setTimeout(expire, Math.max(0, run.expiresAt - Date.now()))
  }

  async #expire(run: HeldRun): Promise<void> {
    if (this.#held !== run || run.state !== 'waiting') return
    run.state = 'ending'
    await run.change?.undoQuietly()
    if (this.#held !== run) return // the connection ended first
    this.#release(run)
    this.#endUnasked(run, 'timeout')
  }

  #endUnasked({ runId }: HeldRun, reason: 'timeout' | 'disconnect'): void {
    const { txnState } = this.connection
    this.#unaskedEnd = { runId, outcome: 'rolledBack', reason, txnState }
  }
}

/** Behind a pooler, only the transaction itself knows it. */
const WHOSE_PROCESS: InnerStatement = { sql: 'SELECT pg_backend_pid()', hasServerNames: true }

const HAS_IDLE_LIMIT = 90_600

/**
 * Sets how long the transaction may stay idle, and answers with the limit before. The server restores that
 * when the transaction ends or is undone.
 */
function limitIdleTime({ serverVersion }: PostgresSession, limit: string): InnerStatement[] {
  const name = `'idle_in_transaction_session_timeout'`
  if (serverVersion < HAS_IDLE_LIMIT) return []
  // Similar servers may lack the setting.
  const sql = `SELECT old, CASE WHEN old IS NOT NULL THEN set_config(${name}, $1, true) END
    FROM current_setting(${name}, true) AS old`
  return [{ sql, params: [limit], hasServerNames: true }]
}

/** Refuses a decision with an error that says that the run is still open. */
function refuse(reason: string): never {
  throw errorWithCode('SAFE_RUN_STILL_OPEN', SAFE_RUN_STILL_OPEN + reason)
}

function assertChangesData({ kind, sql }: ReturnType<typeof parseDml>): void {
  if (kind === 'other') {
    throw new Error('Safe Run takes a single INSERT, UPDATE, DELETE or MERGE statement.')
  }
  if (kind === 'cte' && !looksLikeWriteSql(sql)) {
    throw new Error('Safe Run takes a statement that changes data; this one only reads.')
  }
}
