// The sessions behind one PostgreSQL connection, opened, checked, guarded and closed together: the user's
// own (primary), one for the application's reads (aux), and one that only ever sends cancels (control).

import { SAFE_RUN_BLOCKED_MESSAGE } from '../../shared/safe-run/safe-run-records'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import {
  effectiveTlsMode,
  insecureTlsWarning,
  isUnverifiedTlsMode,
} from '../../shared/connections/tls-policy'
import { formatStatementTimeoutSql } from '../../shared/engines/format-statement-timeout-sql'
import { ConnectionLostError } from '../../shared/errors/connection-lost'
import { errorInfoOf } from '../../shared/errors/error-info'
import { errorText } from '../../shared/errors/error-text'
import { isServerAnswer, isSqlstate } from '../../shared/errors/server-answer'
import type { TxnState } from '../../shared/history/txn-state'
import { ReadOnlyViolationError } from '../../shared/sql/assert-allowed-on-read-only'
import { pgReadOnlyEscapeReason } from '../../shared/sql/read-only-escape-reason'
import { splitSqlStatements } from '../../shared/sql/split-statements'
import { CancelFailedError } from '../driver'
import { settledWithin } from '../settled-within'
import { assertSameGeneration, type PreparedWrite } from '../statement-refusals'
import { CustomTypes } from './custom-types'
import { dial } from './dial'
import {
  beginGuarded,
  guarded,
  guardRun,
  TELLS_WRITES,
  unguarded,
  type GuardedRun,
} from './guarded-run'
import { Notices } from './notices'
import { PostgresSession, type SessionRole } from './session'
import { SourceNames } from './source-names'
import type { Statement } from './statement'

/** How long a silent server counts as alive. */
export interface Liveness {
  readonly idleProbeAfterMs: number
  readonly probeTimeoutMs: number
  readonly closeTimeoutMs: number
  readonly cancelTimeoutMs: number
}

const LIVENESS: Liveness = {
  idleProbeAfterMs: 15_000,
  probeTimeoutMs: 5_000,
  closeTimeoutMs: 2_000,
  cancelTimeoutMs: 3_000,
}

/** A Safe Run keeps the primary session to itself until the user has decided. */
export interface PrimaryHolder {
  /** Whether the user will read there that the transaction was lost, and need not be told by an error. */
  readonly tellsLoss: boolean
  /** The user cancels what runs now. */
  onCancel(): void
  /** The sessions are gone, and with them all that was not committed. */
  onConnectionEnd(): void
}

interface Sessions {
  readonly primary: PostgresSession
  readonly control: PostgresSession
  readonly aux: PostgresSession
  readonly customTypes: CustomTypes // an OID means something else on another database
  readonly sourceNames: SourceNames
}

export class PostgresConnection {
  readonly notices = new Notices()
  generation = 0
  holder: PrimaryHolder | undefined
  #config: ConnectionConfig | undefined
  #sessions: Sessions | undefined
  #lostReason: string | undefined
  #lostInTxn = false
  #statementTimeoutMs = 0
  #lastAnswerAt = 0
  #auxTail: Promise<unknown> = Promise.resolve()

  constructor(private readonly liveness: Liveness = LIVENESS) {}

  get isOpen(): boolean {
    return this.#sessions !== undefined
  }

  /** Of the last connect, for whoever opens a further session. */
  get config(): ConnectionConfig | undefined {
    return this.#config
  }

  get txnState(): TxnState {
    return this.#sessions?.primary.txnState ?? 'none'
  }

  get lostInTxn(): boolean {
    return this.#lostInTxn
  }

  get customTypes(): CustomTypes | undefined {
    return this.#sessions?.customTypes
  }

  get sourceNames(): SourceNames | undefined {
    return this.#sessions?.sourceNames
  }

  /** Resolves to the server's version. */
  async connect(config: ConnectionConfig, statementTimeoutMs?: number): Promise<string> {
    await this.disconnect()
    this.#config = config
    if (statementTimeoutMs !== undefined) this.#statementTimeoutMs = wholeMs(statementTimeoutMs)
    if (isUnverifiedTlsMode(effectiveTlsMode(config))) {
      console.warn(insecureTlsWarning(config.host))
    }

    const opened: PostgresSession[] = []
    const open = async (role: SessionRole, name: string, allowTls?: boolean) => {
      const { client, usesTls } = await dial(config, name, { allowTls })
      const session = new PostgresSession(role, client, this.#hear)
      opened.push(session)
      return { session, usesTls }
    }
    try {
      const { session: primary, usesTls } = await open('primary', 'ketrel')
      const others = await allOrFirstFailure([
        open('control', 'ketrel-control', usesTls),
        open('aux', 'ketrel-aux', usesTls),
      ])
      const [control, aux] = others.map(({ session }) => session) as [
        PostgresSession,
        PostgresSession,
      ]
      const [version] = await allOrFirstFailure([this.#prepare(primary), this.#prepare(aux)])
      await this.#runBootstrapSql(primary)
      await this.#runBootstrapSql(aux)
      await allOrFirstFailure([this.#applyTimeout(primary), this.#applyTimeout(aux)])

      primary.client.on('notice', (notice) => this.notices.add(notice))
      for (const { role, client } of opened) {
        client.on('error', ({ message }) => this.markLost(`${role}: ${message}`, client))
        client.on('end', () => this.markLost(`${role}: connection closed by server`, client))
      }
      const names = { customTypes: new CustomTypes(), sourceNames: new SourceNames() }
      this.#sessions = { primary, control, aux, ...names }
      this.#lastAnswerAt = Date.now()
      return version ?? 'unknown'
    } catch (error) {
      await Promise.all(opened.map((session) => session.end()))
      throw error
    }
  }

  async disconnect(): Promise<void> {
    const sessions = this.#sessions
    this.#sessions = undefined
    this.#lostReason = undefined
    this.#lostInTxn = false
    this.#releaseHolder()
    this.notices.take()
    if (!sessions) return
    const { primary, control, aux } = sessions
    // The server would go on with a statement whose client is gone, and even commit it.
    const running = [primary, aux].filter(({ isBusy }) => isBusy)
    await Promise.all(running.map((session) => this.#cancel(control, session).catch(() => {})))
    // A statement may hear of its cancel before the control session does.
    const idle = Promise.all([...running, control].map((session) => session.whenIdle()))
    await settledWithin(this.liveness.closeTimeoutMs, idle)
    await Promise.all([primary, control, aux].map((session) => session.end()))
  }

  /**
   * Tears all sessions down: with one of them silent, the others cannot be trusted. A client names whose
   * loss it is, so that a late event of an earlier connection changes nothing.
   */
  markLost(reason: string, client?: PostgresSession['client']): void {
    const sessions = this.#sessions
    if (!sessions) return
    const { primary, control, aux } = sessions
    const all = [primary, control, aux]
    if (client && !all.some((session) => session.client === client)) return
    console.error(`[ketrel] postgres connection lost: ${reason}`)
    this.#lostReason = reason
    const isTold = this.holder?.tellsLoss === true
    this.#lostInTxn = primary.txnState === 'active' && !primary.isCommitting && !isTold
    this.#sessions = undefined
    this.#releaseHolder()
    this.notices.take()
    for (const session of all) session.destroy()
  }

  /** The session, alive and with the wanted statement timeout and role. */
  async checkOut(role: 'primary' | 'aux', { takesRole = false } = {}): Promise<PostgresSession> {
    const session = this.#current(role)
    const idleMs = Date.now() - this.#lastAnswerAt
    const isAborted = session.txnState === 'error' // it answers everything with the same error
    if (idleMs >= this.liveness.idleProbeAfterMs && !isAborted) await this.#probe(session)
    if (session.appliedTimeoutMs !== this.#statementTimeoutMs && session.txnState === 'none') {
      await this.#applyTimeout(session) // in a transaction, a rollback would undo it
    }
    if (!takesRole) await session.keptRole.restore()
    return session
  }

  /** The primary session for a statement of the user, which a waiting Safe Run refuses. */
  async checkOutForUser({ takesRole = false } = {}): Promise<PostgresSession> {
    this.assertNoSafeRun()
    return this.checkOut('primary', { takesRole })
  }

  assertNoSafeRun(): void {
    if (this.holder) throw new Error(SAFE_RUN_BLOCKED_MESSAGE)
  }

  /** Runs jobs on the aux session one after another; a failure concerns only its own caller. */
  withAux<Outcome>(job: (aux: PostgresSession) => Promise<Outcome>): Promise<Outcome> {
    const outcome = this.#auxTail.then(async () => job(await this.checkOut('aux')))
    this.#auxTail = outcome.catch(() => {})
    return outcome
  }

  /** A write that was prepared earlier; its notices are shown as they come, but not kept. */
  async writeOnPrimary<Outcome>(
    what: PreparedWrite,
    generation: number,
    write: (primary: PostgresSession) => Promise<Outcome>,
  ): Promise<Outcome> {
    const primary = await this.checkOutForUser()
    assertSameGeneration(what, generation, this.generation)
    this.notices.take()
    try {
      return await write(primary)
    } finally {
      this.notices.take()
    }
  }

  /** Each session gets it at its next checkout: one that is busy may stay so until the user commits. */
  setStatementTimeout(timeoutMs: number): void {
    this.#statementTimeoutMs = wholeMs(timeoutMs)
  }

  /** Lets a session's statements take as long as they need, until it is checked out again. */
  async liftTimeout(session: PostgresSession): Promise<void> {
    await this.#applyTimeout(session, 0)
  }

  /**
   * To be called before every statement of the user. On a read-only connection it refuses what could
   * write in spite of that, and guards the rest. `begins` opens a transaction for the user; `isUndone`
   * says that the caller undoes the statement in any case.
   */
  async guard(
    session: PostgresSession,
    sql: string,
    { begins = false, isUndone = false } = {},
  ): Promise<GuardedRun> {
    const readOnly = this.#refuseEscape(sql)
    if (begins && session.txnState === 'none') await this.begin(session)
    return readOnly ? guardRun(session, sql, { isUndone }) : unguarded
  }

  /** The same for a statement that may only read, whatever the connection allows. */
  async guardRead(
    session: PostgresSession,
    sql: string,
    timeoutMs: number,
    lockTimeoutMs?: number,
  ): Promise<GuardedRun> {
    this.#refuseEscape(sql)
    return beginGuarded(session, { timeoutMs, lockTimeoutMs })
  }

  async begin(session: PostgresSession): Promise<void> {
    await session.run(this.#config?.readOnly ? 'BEGIN READ ONLY' : 'BEGIN')
  }

  /** False when the session has nothing to cancel. */
  async cancel(role: 'primary' | 'aux'): Promise<boolean> {
    if (role === 'primary') this.holder?.onCancel()
    const sessions = this.#sessions
    if (!sessions?.[role].isBusy) return false
    await this.#cancel(sessions.control, sessions[role])
    return true
  }

  /** Closes what was not read to its end. A server that is gone never answers, so this is bounded. */
  async closeStatement(session: PostgresSession, statement: Statement): Promise<void> {
    const closed = statement.close()
    while (!(await settledWithin(this.liveness.closeTimeoutMs, closed))) {
      // Closing commits, and deferred constraints or a distant standby may take their time.
      if (!(await this.#isWorking(session))) this.markLost('cursor close unanswered')
    }
    await closed
  }

  /** Whether the connection is read-only, and the statement may be tried there. */
  #refuseEscape(sql: string): boolean {
    if (!this.#config?.readOnly) return false
    const reason = pgReadOnlyEscapeReason(sql)
    if (reason !== null) throw new ReadOnlyViolationError(reason)
    return true
  }

  #current(role: 'primary' | 'aux'): PostgresSession {
    if (this.#lostReason !== undefined) throw new ConnectionLostError(this.#lostReason)
    if (!this.#sessions) throw new Error('not connected')
    return this.#sessions[role]
  }

  // Every statement of every session ends here.
  readonly #hear = (session: PostgresSession, error: unknown): unknown => {
    const info = errorInfoOf(error)
    if (error === undefined || isServerAnswer(info)) {
      if (session.role !== 'control') this.#lastAnswerAt = Date.now()
      return error
    }
    const message = errorText(error)
    // The server ends the session. Marking it now keeps the state of the transaction that died with it.
    if (isSqlstate(info?.code)) this.markLost(`${session.role}: ${message}`, session.client)
    if (this.#lostReason === undefined || error instanceof ConnectionLostError) return error
    return new ConnectionLostError(this.#lostReason, { cause: error })
  }

  async #prepare(session: PostgresSession): Promise<string | undefined> {
    const { rows } = await session.run(
      `SELECT pg_backend_pid(), version(), ${TELLS_WRITES}, set_config('bytea_output', 'hex', false)`,
    )
    const [pid, version, tellsWrites] = rows[0] ?? []
    session.backendPid = pid as number
    session.tellsWrites = tellsWrites === true
    if (this.#config?.readOnly) await session.run('SET default_transaction_read_only = on')
    return version as string | undefined
  }

  async #runBootstrapSql(session: PostgresSession): Promise<void> {
    for (const statement of splitSqlStatements(this.#config?.bootstrapSql ?? '')) {
      try {
        await guarded(await this.guard(session, statement), () => session.run(statement))
      } catch (error) {
        const preview = statement.replace(/\s+/g, ' ').slice(0, 80)
        const message = errorText(error)
        throw new Error(`Bootstrap SQL failed at "${preview}": ${message}`, { cause: error })
      }
    }
  }

  async #applyTimeout(
    session: PostgresSession,
    timeoutMs = this.#statementTimeoutMs,
  ): Promise<void> {
    await session.run(formatStatementTimeoutSql(timeoutMs))
    session.appliedTimeoutMs = timeoutMs
  }

  async #probe(session: PostgresSession): Promise<void> {
    const { probeTimeoutMs } = this.liveness
    const answer = session.run('SELECT 1')
    if (!(await settledWithin(probeTimeoutMs, answer))) {
      const reason = `${session.role} liveness probe failed: no answer in ${probeTimeoutMs}ms`
      this.markLost(reason, session.client)
    }
    await answer.catch((error: unknown) => {
      if (!isServerAnswer(errorInfoOf(error))) throw error
    })
  }

  async #cancel(control: PostgresSession, target: PostgresSession): Promise<void> {
    const { cancelTimeoutMs } = this.liveness
    const statements = target.openStatements
    const answer = control.run('SELECT pg_cancel_backend($1)', [target.backendPid])
    try {
      if (!(await settledWithin(cancelTimeoutMs, answer))) {
        throw new Error(`no answer in ${cancelTimeoutMs}ms`)
      }
      const { rows } = await answer
      if (rows[0]?.[0] !== true) throw new CancelFailedError('the server refused pg_cancel_backend')
      for (const statement of statements) statement.cancel()
    } catch (error) {
      if (error instanceof CancelFailedError) throw error
      if (!isServerAnswer(errorInfoOf(error))) {
        this.markLost(`cancel (${target.role}) unanswered`, control.client)
      }
      console.error(`[ketrel] pg_cancel_backend (${target.role}) failed:`, error)
      throw new CancelFailedError(errorText(error), {
        cause: error,
      })
    }
  }

  async #isWorking(session: PostgresSession): Promise<boolean> {
    const control = this.#sessions?.control
    if (!control) return false
    const answer = control.run(
      `SELECT 1 FROM pg_stat_activity WHERE pid = $1 AND state NOT LIKE 'idle%'`,
      [session.backendPid],
    )
    if (!(await settledWithin(this.liveness.cancelTimeoutMs, answer))) return false
    return answer.then(
      ({ rows }) => rows.length > 0,
      () => false,
    )
  }

  #releaseHolder(): void {
    const holder = this.holder
    this.holder = undefined
    holder?.onConnectionEnd()
  }
}

function wholeMs(timeoutMs: number): number {
  return Math.max(0, Math.floor(timeoutMs))
}

/** Waits for all even when one fails, so that none is still connecting when the others are closed. */
async function allOrFirstFailure<Value>(steps: Promise<Value>[]): Promise<Value[]> {
  const outcomes = await Promise.allSettled(steps)
  return outcomes.map((outcome) => {
    if (outcome.status === 'rejected') throw outcome.reason
    return outcome.value
  })
}
