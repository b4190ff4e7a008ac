// The sessions behind one PostgreSQL connection, opened, shared out and guarded here: the user's own (primary), and
// one for the application's reads (aux).

import { isDeepStrictEqual } from 'node:util'
import { SAFE_RUN_BLOCKED_MESSAGE } from '../../shared/safe-run/safe-run-records'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import type { Pooling } from '../../shared/connections/pooling'
import type { SearchPath } from '../../shared/connections/search-path'
import {
  effectiveTlsMode,
  insecureTlsWarning,
  isUnverifiedTlsMode,
} from '../../shared/connections/tls-policy'
import { beforeSending, ConnectionLostError } from '../../shared/errors/connection-lost'
import { errorWithCode } from '../../shared/errors/error-code'
import { errorInfoOf } from '../../shared/errors/error-info'
import { errorText } from '../../shared/errors/error-text'
import { isServerAnswer, isSqlstate } from '../../shared/errors/server-answer'
import type { TxnState } from '../../shared/history/txn-state'
import { ReadOnlyViolationError } from '../../shared/sql/assert-allowed-on-read-only'
import { pgReadOnlyEscapeReason } from '../../shared/sql/read-only-escape-reason'
import type { BoundedResult, ReadOptions } from '../keep-rows'
import { settledWithin } from '../settled-within'
import {
  assertSameGeneration,
  CANCELLED_BY_USER,
  hungUp,
  ONE_SESSION_IN_USE,
  WAITS_FOR_SIDE_READ,
  type PreparedWrite,
} from '../statement-refusals'
import { Turns } from '../turns'
import { Cancelling } from './cancelling'
import { CustomTypes } from './custom-types'
import { dialTwo } from './dial'
import { guardRun, readGuarded, unguarded, type GuardedRun } from './guarded-run'
import { LeftoverSessions } from './leftover-session'
import { Notices } from './notices'
import { assertKeepsTransactions, findPooling, refuseSessionStatement } from './pooling'
import { readBounded } from './reads'
import { PostgresSession, type SessionOwner, type SessionRole } from './session'
import { readSearchPath, type ReadPath } from './search-path'
import { reportedSetting } from './reported-settings'
import { refuseHiddenSql } from './refuse-hidden-sql'
import { SessionReadiness } from './session-readiness'
import { SideSession, type OpenSessions } from './side-session'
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
  /** Whether the Safe Run itself tells the user that the transaction was lost, so that no error has to. */
  readonly tellsLoss: boolean
  /** The user cancels what runs now. */
  onCancel(): void
  /** The sessions are gone, and with them all that was not committed. */
  onConnectionEnd(): void
}

interface Sessions extends OpenSessions {
  readonly version: string
  isSideJobOnPrimary: boolean
  readonly waitingForPrimary: Set<{ isCancelled: boolean }>
  readonly customTypes: CustomTypes // an OID means something else on another database
  readonly sourceNames: SourceNames
  role?: string | undefined // that the user has taken, in place of the login's
  path?: ReadPath | undefined // of the user's session
}

interface Checkout {
  /** What follows takes a role itself. */
  readonly takesRole?: boolean
  /** Whether what follows only reads, and so may run twice. */
  readonly onlyReads?: () => boolean
}

interface GuardedReadOptions extends ReadOptions {
  readonly timeoutMs: number
  readonly lockTimeoutMs?: number | undefined
  readonly isSmall?: boolean
  readonly hasServerNames?: boolean
  readonly isOwn?: boolean
  /** Names mean what they mean in the user's session. */
  readonly followsPath?: boolean | undefined
}

export class PostgresConnection {
  readonly notices = new Notices()
  readonly readiness = new SessionReadiness({
    config: () => this.#config!,
    liveness: () => this.liveness,
    guard: (session, sql) => this.guard(session, sql),
    lose: (session, reason) => this.#lose(session, reason),
  })
  readonly sideSession = new SideSession({
    readiness: this.readiness,
    config: () => this.#config!,
    owner: () => this.#owner,
    sessions: () => this.#sessions,
    current: () => this.#current(),
    watch: (session) => this.#watch(session),
    withIdlePrimary: (job) => this.#withIdlePrimary(job),
  })
  /** Called when the user's session ends while no request uses it: no answer will say so. */
  onIdleEnd: (inTransaction: boolean) => void = () => {}
  /** Called when the user's session may look up plain names elsewhere than before. */
  onSearchPath: (path: SearchPath) => void = () => {}
  generation = 0
  holder: PrimaryHolder | undefined
  #config: ConnectionConfig | undefined
  #sessions: Sessions | undefined
  #lostReason: string | undefined
  #lostInTxn = false
  readonly #leftovers = new LeftoverSessions()

  constructor(private readonly liveness: Liveness = LIVENESS) {}

  get isOpen(): boolean {
    return this.#sessions !== undefined
  }

  /** The configuration of the last connect, for opening further sessions. */
  get config(): ConnectionConfig | undefined {
    return this.#config
  }

  get txnState(): TxnState {
    return this.#sessions?.primary.txnState ?? 'none'
  }

  get lostInTxn(): boolean {
    return this.#lostInTxn
  }

  get backslashEscapes(): true | undefined {
    const client = this.#sessions?.primary.client
    const isOff = client && reportedSetting(client, 'standard_conforming_strings') === 'off'
    return isOff || undefined
  }

  get usesTls(): boolean | undefined {
    return this.#sessions?.usesTls
  }

  get pooling(): Pooling | undefined {
    return this.#sessions?.pooling
  }

  /** The login may open no second session, so that side reads have to use the user's. */
  get hasOneSession(): boolean {
    return this.#sessions?.auxRefusedAt !== undefined
  }

  /** The second session still logs in, and may yet be refused. */
  get awaitsSecondSession(): boolean {
    return this.#sessions?.opening !== undefined
  }

  get customTypes(): CustomTypes | undefined {
    return this.#sessions?.customTypes
  }

  get sourceNames(): SourceNames | undefined {
    return this.#sessions?.sourceNames
  }

  /** Resolves to the server's version. Takes over what was `tried` for the same login, if that is still open. */
  async connect(
    given: ConnectionConfig,
    statementTimeoutMs?: number,
    signal?: AbortSignal,
    tried?: PostgresConnection,
  ): Promise<string> {
    await this.disconnect()
    const config = { ...given } // a login of its own
    this.#config = config
    if (statementTimeoutMs !== undefined) this.readiness.setStatementTimeout(statementTimeoutMs)
    if (isUnverifiedTlsMode(effectiveTlsMode(config))) {
      console.warn(insecureTlsWarning(config.host))
    }

    if (tried?.isOpen) return this.#takeOver(config, tried)
    const { first, second } = await dialTwo(config, ['ketrel', 'ketrel-aux'], signal)
    const { usesTls } = first
    const primary = new PostgresSession('primary', first, this.#owner)
    const preparing = this.readiness.prepare(primary)
    const opening = this.sideSession.prepare(second, preparing)
    try {
      const version = (await preparing) ?? 'unknown'
      // Only a pooler makes it necessary to wait for the second session: the two tell how it works.
      const aux = primary.isPooled ? await opening : undefined
      const pooling = await findPooling(aux ? [primary, aux] : [primary])
      primary.changesServer = pooling === 'transaction'
      if (primary.changesServer) await assertKeepsTransactions(primary)
      await this.#leftovers.end(config, aux ?? primary, this.#cancelTimeoutMs)
      const sessions = aux ? [primary, aux] : [primary]
      // One after the other: they might create the same things.
      for (const session of sessions) await this.readiness.runBootstrapSql(session, pooling)
      await Promise.all(sessions.map((session) => this.readiness.applyTimeout(session)))
      this.#open({
        primary,
        aux,
        usesTls,
        pooling,
        version,
        auxRefusedAt: primary.isPooled && !aux ? Date.now() : undefined,
        opening: primary.isPooled ? undefined : this.#withBootstrapSql(opening),
        primaryTurns: new Turns(),
        isSideJobOnPrimary: false,
        waitingForPrimary: new Set(),
        customTypes: new CustomTypes(),
        sourceNames: new SourceNames(),
      })
      return version
    } catch (error) {
      await Promise.all([primary.end(), opening.then((aux) => aux?.end())])
      throw error
    }
  }

  async #takeOver(config: ConnectionConfig, tried: PostgresConnection): Promise<string> {
    const sessions = tried.#current()
    tried.#sessions = undefined
    sessions.isHandedOver = true
    this.readiness.roundTripMs = tried.readiness.roundTripMs
    sessions.primary.mayHaveOtherPath = true // nobody has heard of it yet
    this.#open({ ...sessions, isHandedOver: false, path: undefined })
    await this.#leftovers.end(config, sessions.primary, this.#cancelTimeoutMs)
    await this.readiness.applyTimeout(sessions.primary)
    return sessions.version
  }

  #open(sessions: Sessions): void {
    this.#sessions = sessions
    const { client } = sessions.primary
    client.removeAllListeners('notice').on('notice', (notice) => this.notices.add(notice))
    for (const session of sessionsOf(sessions)) this.#watch(session)
    if (sessions.opening) this.sideSession.expect(sessions, sessions.opening)
  }

  async #withBootstrapSql(
    opening: Promise<PostgresSession | undefined>,
  ): Promise<PostgresSession | undefined> {
    const aux = await opening
    try {
      if (aux) await this.readiness.runBootstrapSql(aux, undefined)
      return aux
    } catch (error) {
      console.error(`[ketrel] no second postgres session: ${errorText(error)}`)
      await aux?.end()
      return undefined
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
    const all = sessionsOf(sessions)
    // The server would go on with a statement whose client is gone, and even commit it.
    const running = all.filter(({ isBusy }) => isBusy)
    await Promise.all(running.map((session) => this.#cancelling.cancel(session).catch(() => {})))
    const idle = Promise.all(running.map((session) => session.whenIdle()))
    await settledWithin(this.liveness.closeTimeoutMs, idle)
    // On a line that died silently, the server hears no good-bye, and keeps the locks.
    for (const session of all) this.#leftovers.note(this.#config!, session)
    await Promise.all(all.map((session) => session.end()))
  }

  /** The user's session is gone, and with it the connection. */
  markLost(reason: string): void {
    const sessions = this.#sessions
    if (!sessions) return
    const { primary } = sessions
    const isIdle = !primary.isBusy
    const inTransaction = primary.txnState !== 'none'
    console.error(`[ketrel] postgres connection lost: ${reason}`)
    this.#lostReason = reason
    const isTold = this.holder?.tellsLoss === true
    this.#lostInTxn = inTransaction && !primary.isCommitting && !isTold
    this.#sessions = undefined
    this.#releaseHolder()
    this.notices.take()
    for (const session of sessionsOf(sessions)) {
      if (this.#config) this.#leftovers.note(this.#config, session)
      session.destroy()
    }
    if (isIdle) this.onIdleEnd(inTransaction)
  }

  /** The user's session, alive and with the wanted statement timeout and role. */
  async checkOut({ takesRole = false, onlyReads }: Checkout = {}): Promise<PostgresSession> {
    const { primary } = this.#current()
    primary.isCancelled = false
    await this.readiness.ensure(primary, onlyReads)
    if (!takesRole) await primary.keptRole.restore()
    return primary
  }

  /** Runs on the user's session what the user asked for, which a waiting Safe Run refuses. */
  async usePrimary<Outcome>(
    use: (primary: PostgresSession) => Promise<Outcome>,
    checkout: Checkout = {},
  ): Promise<Outcome> {
    const endTurn = await beforeSending(() => this.takePrimary())
    try {
      return await use(await beforeSending(() => this.checkOut(checkout)))
    } finally {
      endTurn()
    }
  }

  /** Waits until nothing else uses the user's session. Resolves to the function that ends this use. */
  async takePrimary(): Promise<() => void> {
    this.assertNoSafeRun()
    const sessions = this.#current()
    const { primaryTurns, waitingForPrimary } = sessions
    const use = { isCancelled: false }
    waitingForPrimary.add(use)
    const endTurn = await primaryTurns.take(() => {
      if (sessions.isSideJobOnPrimary) this.notices.listener?.(WAITS_FOR_SIDE_READ)
    })
    waitingForPrimary.delete(use)
    try {
      if (use.isCancelled) throw new Error(CANCELLED_BY_USER)
      this.assertNoSafeRun()
      return () => {
        this.followSearchPath()
        endTurn()
      }
    } catch (error) {
      endTurn()
      throw error
    }
  }

  /** Asks where the user's session looks up plain names, if that may have changed. Nobody waits for it. */
  followSearchPath(): void {
    const sessions = this.#sessions
    if (!sessions?.primary.mayHaveOtherPath || sessions.primary.isAborted || this.holder) return
    const { primary } = sessions
    // There, no other path lasts longer than a transaction, and the next statement would wait for the answer.
    if (primary.changesServer && sessions.path) return
    // The question would be the first to read, and the server then refuses SET TRANSACTION ISOLATION LEVEL.
    if (primary.isInTransaction && !primary.hasRead) return
    primary.mayHaveOtherPath = false
    const tell = (path: ReadPath) => {
      if (this.#sessions !== sessions || isDeepStrictEqual(sessions.path, path)) return
      sessions.path = path
      this.onSearchPath({ ...path, connectionGen: this.generation })
    }
    readSearchPath(primary).then(tell, () => {}) // a lost connection is reported by itself
  }

  assertNoSafeRun(): void {
    if (this.holder) throw errorWithCode('SAFE_RUN_PENDING', SAFE_RUN_BLOCKED_MESSAGE)
  }

  /** A write that was prepared earlier; its notices are shown as they come, but not kept. */
  writeOnPrimary<Outcome>(
    what: PreparedWrite,
    generation: number,
    write: (primary: PostgresSession) => Promise<Outcome>,
  ): Promise<Outcome> {
    return this.usePrimary(async (primary) => {
      assertSameGeneration(what, generation, this.generation)
      this.notices.take()
      try {
        return await write(primary)
      } finally {
        this.notices.take()
      }
    })
  }

  /**
   * To be called before every statement of the user. On a read-only connection it refuses what could
   * write in spite of that, and guards the rest. `begins` opens a transaction for the user; `isUndone`
   * says that the caller undoes the statement in any case; `takesFrame` that it sends the guard's frame along.
   */
  async guard(
    session: PostgresSession,
    sql: string,
    { begins = false, isUndone = false, takesFrame = false } = {},
  ): Promise<GuardedRun> {
    const readOnly = this.#refuseEscape(session, sql)
    if (this.pooling === 'transaction') refuseSessionStatement(sql)
    if (begins && session.txnState === 'none') await this.begin(session)
    return readOnly ? guardRun(session, sql, { isUndone, takesFrame }) : unguarded
  }

  /** Runs a statement that may only read, whatever the connection allows. */
  async readGuarded(
    session: PostgresSession,
    sql: string,
    params: readonly unknown[] | undefined,
    { timeoutMs, lockTimeoutMs, followsPath, ...options }: GuardedReadOptions,
  ): Promise<BoundedResult> {
    this.#refuseEscape(session, sql)
    const { role, path } = this.#current()
    const searchPath = followsPath ? path?.setting : undefined
    return readGuarded(session, { timeoutMs, lockTimeoutMs, role, searchPath }, (frame) =>
      readBounded(this, session, sql, params, { ...options, frame }),
    )
  }

  /** The side reads take the role of the user's session too, whose row-level security hides rows. */
  noteRole(role: string | undefined): void {
    this.#current().role = role
  }

  async begin(session: PostgresSession): Promise<void> {
    await session.run(this.#config?.readOnly ? 'BEGIN READ ONLY' : 'BEGIN')
  }

  /** False when the session has nothing to cancel. */
  async cancel(role: SessionRole): Promise<boolean> {
    if (role === 'primary') this.holder?.onCancel()
    const sessions = this.#sessions
    if (!sessions) return false
    const { primary, aux, isSideJobOnPrimary, waitingForPrimary } = sessions
    if (role === 'primary' && isSideJobOnPrimary) {
      // The user's statement waits for a side read, and must not start after its cancel.
      if (waitingForPrimary.size === 0) return false
      for (const use of waitingForPrimary) use.isCancelled = true
    }
    if (role === 'primary') primary.isCancelled = true
    if (role === 'primary' && this.readiness.patience.cancel()) return true
    const target = role === 'primary' || isSideJobOnPrimary ? primary : aux
    if (!target?.isBusy) return false
    await this.#cancelling.cancel(target)
    return true
  }

  /** Closes what was not read to its end. A server that is gone never answers, so this is bounded. */
  async closeStatement(session: PostgresSession, statement: Statement): Promise<void> {
    const closed = statement.close()
    // Closing commits, and deferred constraints or a distant standby may take their time.
    if (!session.holdsTransaction && !(await this.#cancelling.livesUntil(session, closed))) {
      this.#lose(session, hungUp(this.liveness.closeTimeoutMs))
    }
    await closed
  }

  /** Whether the connection is read-only, and the statement may be tried there. */
  #refuseEscape(session: PostgresSession, sql: string): boolean {
    if (!this.#config?.readOnly) return false
    const reason = pgReadOnlyEscapeReason(sql)
    if (reason !== null) throw new ReadOnlyViolationError(reason)
    refuseHiddenSql(session, sql)
    return true
  }

  /**
   * Cancels, and the question whether a session still works, take a connection of their own, and opening one to
   * a distant server takes long.
   */
  get #cancelTimeoutMs(): number {
    return this.liveness.cancelTimeoutMs + this.readiness.loginMs
  }

  #current(): Sessions {
    if (this.#lostReason !== undefined) throw new ConnectionLostError(this.#lostReason)
    if (!this.#sessions) throw new Error('not connected')
    return this.#sessions
  }

  /** A side read between the user's statements, and never within a transaction of theirs. */
  async #withIdlePrimary<Outcome>(
    job: (primary: PostgresSession) => Promise<Outcome>,
  ): Promise<Outcome> {
    const sessions = this.#current()
    const endTurn = await sessions.primaryTurns.take()
    try {
      if (this.holder || this.txnState !== 'none') throw new Error(ONE_SESSION_IN_USE)
      const primary = await beforeSending(() => this.checkOut())
      sessions.isSideJobOnPrimary = true
      return await job(primary)
    } finally {
      sessions.isSideJobOnPrimary = false
      endTurn()
    }
  }

  readonly #owner: SessionOwner = {
    hear: (session, error) => {
      const info = errorInfoOf(error)
      if (error === undefined || isServerAnswer(info)) {
        session.lastAnswerAt = Date.now()
        return error
      }
      // The server ends the session. Marking it now keeps the state of the transaction that died with it.
      if (isSqlstate(info?.code)) this.#lose(session, `${session.role}: ${errorText(error)}`)
      if (this.#lostReason === undefined || error instanceof ConnectionLostError) return error
      return new ConnectionLostError(this.#lostReason, { cause: error })
    },
    stop: (session) => void this.#cancelling.cancel(session).catch(() => {}),
  }

  readonly #cancelling = new Cancelling({
    config: () => this.#config!,
    usesTls: () => this.usesTls,
    cancelTimeoutMs: () => this.#cancelTimeoutMs,
    closeTimeoutMs: () => this.liveness.closeTimeoutMs,
    lose: (session, reason) => this.#lose(session, reason),
  })

  #watch(session: PostgresSession): void {
    const { role, client } = session
    session.owner = this.#owner
    client.on('error', ({ message }) => this.#lose(session, `${role}: ${message}`))
    client.on('end', () => this.#lose(session, `${role}: connection closed by server`))
  }

  /** A late event of an earlier connection changes nothing. */
  #lose(session: PostgresSession, reason: string): void {
    const sessions = this.#sessions
    if (session === sessions?.primary) this.markLost(reason)
    else if (sessions && session === sessions.aux) {
      console.error(`[ketrel] postgres side session lost: ${reason}`)
      sessions.aux = undefined
      session.destroy()
    }
  }

  #releaseHolder(): void {
    const holder = this.holder
    this.holder = undefined
    holder?.onConnectionEnd()
  }
}

function sessionsOf({ primary, aux }: Sessions): PostgresSession[] {
  return aux ? [primary, aux] : [primary]
}
