// The two sessions behind one MySQL connection: the user's own (primary), and one for the application's reads
// (aux), which is opened when it is first needed.

import { setTimeout as pause } from 'node:timers/promises'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import {
  beforeSending,
  ConnectionLostError,
  isConnectionLostError,
} from '../../shared/errors/connection-lost'
import { errorInfoOf } from '../../shared/errors/error-info'
import { errorText } from '../../shared/errors/error-text'
import { isServerAnswer } from '../../shared/errors/server-answer'
import type { TxnState } from '../../shared/history/txn-state'
import type { PgNotice, Row } from '../../shared/results/query-result'
import { ReadOnlyViolationError } from '../../shared/sql/assert-allowed-on-read-only'
import { sqlReadOnlyEscapeReason } from '../../shared/sql/read-only-escape-reason'
import { CancelFailedError } from '../driver'
import { answerInTime } from '../patient-connect'
import { PatientWait } from '../patient-wait'
import { settledWithin } from '../settled-within'
import {
  assertSameGeneration,
  CANCELLED_BY_USER,
  hungUp,
  NO_SESSION_BESIDE,
  ONE_SESSION_IN_USE,
  READ_ONLY_SWITCHED_MESSAGE,
  stoppedError,
  WAITS_FOR_SIDE_READ,
} from '../statement-refusals'
import { Turns } from '../turns'
import { callsStoredFunction } from './calls-stored-function'
import { dial } from './dial'
import { LeftoverSession, whoAnswers } from './leftover-session'
import { MysqlSession } from './session'
import type { Statement } from './statement'

const READ_ONLY_SQL = 'SET SESSION TRANSACTION READ ONLY'
const IDLE_PROBE_AFTER_MS = 15_000
const PROBE_TIMEOUT_MS = 5_000
const KILL_TIMEOUT_MS = 3_000
const KILL_AGAIN_AFTER_MS = [250, 1_000, 4_000]
const END_CHECK_MS = 2_000
const END_CHECK_TIMEOUT_MS = 10_000 // on a distant server, it takes a login
// The command is no sign: MariaDB goes on to call a session killed whose statement was.
const IS_WORKING = `SELECT 1 FROM information_schema.processlist WHERE id = $1 AND info IS NOT NULL`

const IS_LISTED = `SELECT 1 FROM information_schema.processlist WHERE id = $1 AND host = $2`
const MOST_DIALS = 8 // until one leads to the right server
const REFUSAL_HOLDS_MS = 60_000
const CONNECT_AGAIN_AFTER_MS = [50, 150, 500] // when the server knew of no free session

type Role = 'primary' | 'aux'

export class MysqlConnection {
  /** Called when the user's session ends while no request uses it: no answer will say so. */
  onIdleEnd: (inTransaction: boolean) => void = () => {}
  /** Called with what the user should read while their statement runs. */
  onNotice: (notice: PgNotice) => void = () => {}
  generation = 0
  lostInTxn = false
  #config: ConnectionConfig | undefined
  #primary: MysqlSession | undefined
  readonly #leftover = new LeftoverSession()
  #aux: MysqlSession | undefined
  #auxTail: Promise<unknown> = Promise.resolve()
  #auxRefusedAt = -Infinity // when the login had no further session left
  #primaryTurns = new Turns()
  readonly #patience = new PatientWait()
  readonly #waitingForPrimary = new Set<{ isCancelled: boolean }>()
  #isSideJobOnPrimary = false
  #lostReason: string | undefined
  #version = ''
  #isMariaDb = false
  #statementTimeoutMs: number | undefined // the user's; without one, the server's own limit holds

  get usesTls(): boolean | undefined {
    return this.#primary?.usesTls
  }

  get backslashEscapes(): false | undefined {
    return this.#primary?.backslashEscapes === false ? false : undefined
  }

  /** The login may open no second session, so that nothing can be asked or stopped while a statement runs. */
  get hasOneSession(): boolean {
    return !this.#aux && this.#auxRefusedAt !== -Infinity
  }

  get txnState(): TxnState {
    return this.#primary?.txnState ?? 'none'
  }

  /** Resolves to the server's version. Takes over what was `tried` for the same login, if that is still open. */
  async connect(
    given: ConnectionConfig,
    statementTimeoutMs = 0,
    signal?: AbortSignal,
    tried?: MysqlConnection,
  ): Promise<string> {
    await this.disconnect()
    const config = { ...given } // a login of its own
    this.#config = config
    this.#auxRefusedAt = -Infinity
    this.#primaryTurns = new Turns()
    this.setStatementTimeout(statementTimeoutMs)
    const taken = tried ? tried.#handOver() : undefined
    const primary = taken ?? (await this.#openFirst(config, signal))
    primary.onLost = this.#lose
    try {
      const version = taken ? tried!.#version : await readVersion(primary)
      this.#version = version
      this.#isMariaDb = version.startsWith('MariaDB')
      await this.#leftover.end(config, primary)
      if (this.#statementTimeoutMs) await this.#limitTime(primary, this.#statementTimeoutMs)
      this.#primary = primary
      return version
    } catch (error) {
      primary.close()
      throw error
    }
  }

  #handOver(): MysqlSession | undefined {
    const primary = this.#primary
    this.#primary = undefined
    return primary
  }

  async disconnect(): Promise<void> {
    const sessions = [this.#primary, this.#aux].filter((session) => session !== undefined)
    // The server would go on with a statement whose client is gone, and even commit it.
    const kills = sessions.filter(({ isBusy }) => isBusy).map((session) => this.kill(session))
    await Promise.allSettled(kills)
    const primary = this.#primary
    // On a line that died silently, the server hears no good-bye, and keeps the locks.
    if (primary && (primary.isBusy || primary.txnState !== 'none')) {
      this.#leftover.note(this.#config!, primary.serverSide, primary.mayBeCommitting)
    }
    this.#primary = undefined
    this.#aux = undefined
    this.#lostReason = undefined
    this.lostInTxn = false
    for (const session of sessions) session.close()
  }

  /**
   * Sets the user's limit. Each session applies it before its next statement, since one may be busy for
   * long.
   */
  setStatementTimeout(timeoutMs: number): void {
    this.#statementTimeoutMs = Math.max(0, Math.floor(timeoutMs)) || undefined
  }

  /** The user's session, alive and ready for a statement, which may take as long as it needs if `isUnlimited`. */
  async checkOutPrimary({
    isUnlimited = false,
  }: { isUnlimited?: boolean | undefined } = {}): Promise<MysqlSession> {
    const timeoutMs = isUnlimited ? 0 : this.#statementTimeoutMs
    return beforeSending(async () => this.#checkOut(this.#current(), timeoutMs))
  }

  /** Waits until no side read uses the user's session. Resolves to the function that ends this use. */
  async takePrimary(): Promise<() => void> {
    const use = { isCancelled: false }
    this.#waitingForPrimary.add(use)
    const endTurn = await this.#primaryTurns.take(() => {
      if (this.#isSideJobOnPrimary) this.onNotice(WAITS_FOR_SIDE_READ)
    })
    this.#waitingForPrimary.delete(use)
    if (!use.isCancelled) return endTurn
    endTurn()
    throw stoppedError(CANCELLED_BY_USER)
  }

  async usePrimary<Outcome>(use: () => Promise<Outcome>): Promise<Outcome> {
    const endTurn = await this.takePrimary()
    try {
      return await use()
    } finally {
      endTurn()
    }
  }

  isPrimary(session: MysqlSession): boolean {
    return session === this.#primary
  }

  /**
   * Runs reads on the aux session one after another; a failure concerns only its own caller. A login that may have no
   * second session gets the user's, between two statements.
   */
  withAux<Outcome>(
    read: (aux: MysqlSession) => Promise<Outcome>,
    timeoutMs?: number,
  ): Promise<Outcome> {
    const outcome = this.#auxTail.then(async () => {
      const primary = this.#current()
      const attempt = async () => {
        const limitMs = timeoutMs ?? this.#statementTimeoutMs
        const aux = this.#aux ?? (await this.#openAux())
        return aux ? read(await this.#checkOut(aux, limitMs)) : this.#withIdlePrimary(read, limitMs)
      }
      const isAuxLost = (error: unknown): error is ConnectionLostError =>
        error instanceof ConnectionLostError && this.#primary === primary
      // Servers close sessions that were idle for long. The user's transaction must not end for that.
      return attempt().catch((error: unknown) => {
        if (!isAuxLost(error)) throw error
        return attempt().catch((again: unknown) => {
          throw isAuxLost(again) ? this.#loseWithAux(again.message) : again
        })
      })
    })
    this.#auxTail = outcome.catch(() => {})
    return outcome
  }

  /** Never within a transaction of the user's. */
  async #withIdlePrimary<Outcome>(
    read: (primary: MysqlSession) => Promise<Outcome>,
    timeoutMs: number | undefined,
  ): Promise<Outcome> {
    const endTurn = await this.#primaryTurns.take()
    try {
      if (this.txnState !== 'none') throw new Error(ONE_SESSION_IN_USE)
      this.#isSideJobOnPrimary = true
      const primary = await this.#checkOut(this.#current(), timeoutMs)
      return await read(primary)
    } finally {
      this.#isSideJobOnPrimary = false
      endTurn()
    }
  }

  async assertGeneration(given: number): Promise<void> {
    await beforeSending(async () => this.#current())
    assertSameGeneration('edit batch', given, this.generation)
  }

  /** Refuses what would let a read-only connection write; to be called before every statement. */
  async guardReadOnly(session: MysqlSession, sql: string): Promise<void> {
    if (!this.#config?.readOnly) return
    const reason = sqlReadOnlyEscapeReason('mysql', sql)
    if (reason !== null) throw new ReadOnlyViolationError(reason)
    if (session.isInWritableTransaction) {
      await session.run('ROLLBACK').catch(() => {})
      throw new Error(READ_ONLY_SWITCHED_MESSAGE)
    }
    await session.run(READ_ONLY_SQL) // a procedure may have ended the read-only mode
  }

  /** False when the session has nothing to cancel. */
  async cancel(role: Role): Promise<boolean> {
    if (role === 'primary' && this.#isSideJobOnPrimary) {
      // The user's statement waits for a side read, and must not start after its cancel.
      for (const use of this.#waitingForPrimary) use.isCancelled = true
      return this.#waitingForPrimary.size > 0
    }
    const session = role === 'primary' ? this.#primary : this.#aux
    if (!session) return false
    session.isCancelled = true // a script ends even between two of its statements
    if (role === 'primary' && this.#patience.cancel()) return true
    if (!session.isBusy) return false
    const statements = session.openStatements
    try {
      await this.kill(session)
    } finally {
      void this.#expectEnd(session, statements)
    }
    return true
  }

  /**
   * Repeats the kill while the statement runs on: a kill that arrives before the server has begun it stops
   * nothing. When the server has ended it and we never hear so, the line is dead.
   */
  async #expectEnd(session: MysqlSession, cancelled: readonly Statement[]): Promise<void> {
    const isRunning = () =>
      session.openStatements.some((statement) => cancelled.includes(statement))
    for (const delayMs of KILL_AGAIN_AFTER_MS) {
      await pause(delayMs, undefined, { ref: false })
      if (!isRunning()) return
      await this.kill(session).catch(() => {})
    }
    let isAlive = true
    while (isAlive) {
      const { bytesRead } = session // the rest of a large result may still be on its way
      await pause(END_CHECK_MS, undefined, { ref: false })
      if (!isRunning()) return
      isAlive = session.bytesRead > bytesRead || (await this.#isWorking(session))
    }
    // The line may only have stalled, and the user's transaction would end with the session.
    if (isRunning() && !this.#holdsTransaction(session)) this.#lose(session, hungUp(END_CHECK_MS))
  }

  /** Whether the server still works for a session that does not answer. */
  async #isWorking(session: MysqlSession): Promise<boolean> {
    if (!session.serverSide) return true // behind a proxy, nobody knows the session
    const answer = this.#runOnItsServer(session, IS_WORKING, [String(session.threadId)]).then(
      (rows) => rows.length > 0,
      (error: unknown) => isServerAnswer(errorInfoOf(error)),
    )
    return (await settledWithin(END_CHECK_TIMEOUT_MS, answer)) && answer
  }

  /** Stops the statement that runs on a session. */
  async kill(target: MysqlSession): Promise<void> {
    const answer = this.#runOnItsServer(target, `KILL QUERY ${target.threadId}`)
    target.awaitKill(settledWithin(KILL_TIMEOUT_MS, answer))
    if (!(await settledWithin(KILL_TIMEOUT_MS, answer))) {
      throw new CancelFailedError(`no answer in ${KILL_TIMEOUT_MS}ms`)
    }
    await answer.catch((error: unknown) => {
      const lacksSession = isOutOfSessions(error)
      throw new CancelFailedError(errorText(error), { cause: error, lacksSession })
    })
  }

  /** Ends a session in which a long result cannot be stopped. The next statement opens the connection anew. */
  hangUp(session: MysqlSession): void {
    this.#lose(session, 'a long result could not be stopped')
  }

  /** Whether a statement calls a stored function, which may write whatever it declares. It may run already. */
  async mayWriteByFunction(session: MysqlSession, sql: string): Promise<boolean> {
    if (session !== this.#primary || this.#config?.readOnly) return false
    const ask = async (sql: string, params?: string[]) =>
      session.isBusy ? this.#runBeside(session, sql, params) : (await session.run(sql, params)).rows
    return callsStoredFunction(sql, ask).catch(() => true)
  }

  /**
   * Runs a statement on the very server that works for a busy session. An address may lead to several servers, and the
   * same number is then somebody else's session on another one.
   */
  async #runOnItsServer(busy: MysqlSession, sql: string, params?: string[]): Promise<Row[]> {
    const { serverSide } = busy
    if (!serverSide) return this.#runBeside(busy, sql, params)
    const { id, address } = serverSide
    const until = Date.now() + KILL_TIMEOUT_MS // then the session may have begun its next statement
    for (let dialed = 0; dialed < MOST_DIALS && Date.now() < until; dialed++) {
      const runThere = async (session: MysqlSession) => {
        const { rows } = await session.run(IS_LISTED, [String(id), address])
        // The other session may have got a long read meanwhile, for which this would wait.
        if (rows.length === 0 || session.isBusy || Date.now() >= until) return undefined
        return (await session.run(sql, params)).rows
      }
      const answer = await this.#beside(busy, runThere, { isNew: dialed > 0 })
      if (answer) return answer
    }
    throw new Error(
      'this address leads to several servers, and none that answered runs the statement',
    )
  }

  #runBeside(busy: MysqlSession, sql: string, params?: string[]): Promise<Row[]> {
    return this.#beside(busy, async (session) => (await session.run(sql, params)).rows)
  }

  async #beside<Outcome>(
    busy: MysqlSession,
    use: (session: MysqlSession) => Promise<Outcome>,
    { isNew = false } = {},
  ): Promise<Outcome> {
    const aux = this.#aux
    if (!isNew && aux && aux !== busy && !aux.isBusy) return use(aux)
    // A session runs one statement at a time, and this one cannot wait behind a long one.
    const passing = new MysqlSession(await dial(this.#config!), this.#lose)
    try {
      return await use(passing)
    } finally {
      passing.close()
    }
  }

  #current(): MysqlSession {
    if (this.#lostReason !== undefined) throw new ConnectionLostError(this.#lostReason)
    if (!this.#primary) throw new Error('not connected to a MySQL server')
    return this.#primary
  }

  /** A session that was just closed counts against the login's limit until the server has noticed. */
  async #openFirst(config: ConnectionConfig, signal?: AbortSignal): Promise<MysqlSession> {
    for (const delayMs of CONNECT_AGAIN_AFTER_MS) {
      try {
        return await this.#open(config, signal)
      } catch (error) {
        if (!isOutOfSessions(error)) throw error
        await pause(delayMs, undefined, signal && { signal })
      }
    }
    return this.#open(config, signal)
  }

  async #open(config: ConnectionConfig, signal?: AbortSignal): Promise<MysqlSession> {
    const session = new MysqlSession(await dial(config, signal), this.#lose)
    try {
      if (config.readOnly) await answerInTime(session.run(READ_ONLY_SQL))
      return session
    } catch (error) {
      session.close()
      throw error
    }
  }

  /** Undefined when the server lets this login open no second session. */
  async #openAux(): Promise<MysqlSession | undefined> {
    const primary = this.#current()
    if (Date.now() - this.#auxRefusedAt < REFUSAL_HOLDS_MS) return undefined
    const open = async () => {
      const session = await this.#open(this.#config!)
      if (primary.serverSide) await whoAnswers(session).catch(() => {}) // a lost one is noticed soon enough
      return session
    }
    const aux = await open().catch((error: unknown) => {
      if (isServerAnswer(errorInfoOf(error))) return undefined
      throw isConnectionLostError(error) ? this.#loseWithAux((error as Error).message) : error
    })
    if (!aux) {
      this.#auxRefusedAt = Date.now()
      return undefined
    }
    if (this.#primary === primary) return (this.#aux = aux)
    aux.close()
    throw new ConnectionLostError('the connection was closed')
  }

  /** Whether the session has a transaction of the user, which silence alone must not end. */
  #holdsTransaction(session: MysqlSession): boolean {
    return this.isPrimary(session) && session.txnState !== 'none'
  }

  async #checkOut(session: MysqlSession, timeoutMs: number | undefined): Promise<MysqlSession> {
    session.isCancelled = false
    if (Date.now() - session.lastAnswerAt >= IDLE_PROBE_AFTER_MS) {
      const answer = session.run('DO 0')
      if (this.#holdsTransaction(session)) await this.#patience.until(answer)
      else if (!(await settledWithin(PROBE_TIMEOUT_MS, answer))) {
        throw this.#lose(session, hungUp(PROBE_TIMEOUT_MS))
      }
      await answer
    }
    if (session.appliedTimeoutMs !== timeoutMs) await this.#limitTime(session, timeoutMs)
    return session
  }

  async #limitTime(session: MysqlSession, timeoutMs: number | undefined): Promise<void> {
    const [setting, unitMs] = this.#isMariaDb
      ? (['max_statement_time', 1_000] as const)
      : (['max_execution_time', 1] as const)
    try {
      if (session.ownTimeLimit === undefined) {
        const { rows } = await session.run(`SELECT @@SESSION.${setting}`)
        session.ownTimeLimit = Number(rows[0]?.[0] ?? 0)
      }
      const limit = timeoutMs === undefined ? session.ownTimeLimit : timeoutMs / unitMs
      await session.run(`SET SESSION ${setting} = ${limit}`)
    } catch (error) {
      if (error instanceof ConnectionLostError) throw error // old servers have no such limit
    }
    session.appliedTimeoutMs = timeoutMs
  }

  readonly #lose = (session: MysqlSession, reason: string): ConnectionLostError => {
    if (session === this.#primary) return this.#loseAll(reason)
    const error = new ConnectionLostError(reason)
    if (session === this.#aux) {
      this.#aux = undefined
      session.close(error)
    }
    return error
  }

  /** Without a second session the first is given up too, unless it holds a transaction of the user. */
  #loseWithAux(cause: string): Error {
    return this.txnState === 'none' ? this.#loseAll(cause) : new Error(NO_SESSION_BESIDE)
  }

  /** With the user's session broken, the other cannot be trusted. */
  #loseAll(cause: string): ConnectionLostError {
    const primary = this.#primary
    const prepared = primary?.preparedWith
    const reason = prepared
      ? `${cause}; the transaction of "${prepared}" stays on the server until XA COMMIT or XA ROLLBACK`
      : cause
    const error = new ConnectionLostError(reason)
    const aux = this.#aux
    if (!primary) return error
    const isIdle = !primary.isBusy
    const inTransaction = primary.txnState !== 'none'
    console.error(`[ketrel] mysql connection lost: ${reason}`)
    this.#lostReason = reason
    this.lostInTxn = primary.txnState === 'active' && !primary.mayBeCommitting
    if (this.#config) this.#leftover.note(this.#config, primary.serverSide, primary.mayBeCommitting)
    this.#primary = undefined
    this.#aux = undefined
    primary.close(error)
    aux?.close(error)
    if (isIdle) this.onIdleEnd(inTransaction)
    return error
  }
}

// Of the server, and of a user by its settings or by the grant.
const OUT_OF_SESSIONS: readonly unknown[] = [1040, 1203, 1226]

/** Whether the server, or this login, has no further session at the moment. */
function isOutOfSessions(error: unknown): boolean {
  return OUT_OF_SESSIONS.includes(errorInfoOf(error)?.errno)
}

async function readVersion(session: MysqlSession): Promise<string> {
  const answer = await answerInTime(whoAnswers(session))
  return serverVersion(String(answer[0] ?? ''))
}

/** "5.5.5-10.11.6-MariaDB-log" is MariaDB 10.11.6: some servers put the version of an old MySQL first. */
function serverVersion(text: string): string {
  const version = text.replace(/^5\.5\.5-/, '')
  const product = /mariadb/i.test(version) ? 'MariaDB' : 'MySQL'
  return `${product} ${version.split('-')[0]}`
}
