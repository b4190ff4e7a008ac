// One of our sessions on a PostgreSQL server. Every statement goes through `run` or `open`, so the session
// knows whether it is busy and its owner hears of every sign of life and of every farewell.

import type { Socket } from 'node:net'
import { errorInfoOf } from '../../shared/errors/error-info'
import type { TxnState } from '../../shared/history/txn-state'
import { sqlSkeleton } from '../../shared/sql/sql-skeleton'
import { STOPPED_BY_TIMEOUT } from '../statement-refusals'
import { hangUp, type DialedSession } from './dial'
import { isUtf8, withEncodingHint } from './foreign-encoding'
import { KeptRole } from './kept-role'
import { reportedSetting } from './reported-settings'
import { mayChangeSearchPath, readsNothing } from './search-path'
import {
  Statement,
  whole,
  type InnerStatement,
  type Outcome,
  type StatementOptions,
} from './statement'

const COMMITS = /^(?:commit|end|prepare transaction)\b/

export type SessionRole = 'primary' | 'aux'

export interface SessionOwner {
  /** Called when a statement ends. Returns the error that its reader gets. */
  hear(session: PostgresSession, error: unknown): unknown
  /** Called when a statement has used up the user's time limit. */
  stop(session: PostgresSession): void
}

export class PostgresSession {
  /** Tries the session along with its next statement, which only reads. See `StatementOptions`. */
  startTrial: (() => () => void) | undefined
  /** The user cancelled what was asked of the session last, be it between two statements. */
  isCancelled = false
  /** The server process behind the session and its start time, which together identify it. */
  backend: { readonly pid: number; readonly startedAt: string } | undefined
  /** As a number, such as 180001 for 18.1. */
  serverVersion = 0
  /** A pooler gives the server's sessions to other programs too, so no setting of ours may stay behind there. */
  isPooled = false
  /** The pooler lends another session of the server for each transaction. */
  changesServer = false
  /** The user's time limit, as far as the session has it. */
  appliedTimeoutMs = 0
  /** The limit that holds without one of the user. */
  ownTimeout = '0'
  /** The limit that the session had before it was lifted. */
  liftedTimeout: string | undefined
  lastAnswerAt = Date.now()
  readonly keptRole: KeptRole = new KeptRole(this)
  /**
   * Whether the open transaction only guards a single statement. `txnState` does not show such a
   * transaction.
   */
  isGuarded = false
  /** The server tells whether a transaction has written, which very old and similar servers do not. */
  tellsWrites = false
  /** The login may read the catalogue of functions. Without it, any that is not well known may write. */
  seesFunctions = true
  /** The login may write files or start programs on the server, which no transaction holds back. */
  reachesFiles = false
  /** Whether the session may look up plain names elsewhere than it was last known to. */
  mayHaveOtherPath = true
  /** Until a transaction reads something, the user may still set how it reads, such as REPEATABLE READ. */
  hasRead = false
  readonly #openStatements = new Set<Statement>()
  #aside: Statement | undefined // does not count as open, since nobody asked for it
  readonly #onIdle: (() => void)[] = []
  #cancel: Promise<unknown> | undefined
  #isSettingEncoding = false

  constructor(
    readonly role: SessionRole,
    readonly dialed: DialedSession,
    public owner: SessionOwner,
  ) {}

  get client(): DialedSession['client'] {
    return this.dialed.client
  }

  get isBusy(): boolean {
    return this.#openStatements.size > 0
  }

  /** How much the server has sent so far. */
  get bytesRead(): number {
    return (this.client.connection.stream as Socket).bytesRead
  }

  /** The transaction may be saved by now, although the server has not said so. */
  get isCommitting(): boolean {
    return this.openStatements.some(({ sql }) => COMMITS.test(sqlSkeleton(sql)))
  }

  /** As the server reported it when it was last ready for a statement. */
  get txnState(): TxnState {
    if (this.isGuarded) return 'none'
    switch (this.client.getTransactionStatus()) {
      case 'T':
        return 'active'
      case 'E':
        return 'error'
      default:
        return 'none'
    }
  }

  /** Whether a failure has left the open transaction nothing but its end. */
  get isAborted(): boolean {
    return this.client.getTransactionStatus() === 'E'
  }

  /** Whether it has a transaction of the user, which silence alone must not end: the line may only have stalled. */
  get holdsTransaction(): boolean {
    return this.role === 'primary' && this.txnState !== 'none'
  }

  /** Whether any transaction is open, including the ones that `txnState` leaves out. */
  get isInTransaction(): boolean {
    return this.client.getTransactionStatus() !== 'I'
  }

  /**
   * For our own statements with few rows; for the user's see `readBounded`. What asks the server something, or
   * calls a function of it, belongs into `ask`.
   */
  async run(
    sql: string,
    params?: readonly unknown[],
    options?: StatementOptions,
  ): Promise<Outcome> {
    const { rows, completed } = whole(await this.open(sql, params, options).read())
    return { rows, command: completed?.command, rowCount: completed?.rowCount ?? rows.length }
  }

  /** A question of ours to the server. A user's functions and operators of the same names are never called. */
  ask(sql: string, params?: readonly unknown[]): Promise<Outcome> {
    return this.run(sql, params, { hasServerNames: true })
  }

  /** Statements of ours in one message: when one fails, those behind it do not run. */
  async runTogether(...statements: string[]): Promise<void> {
    await this.#open(statements.join('; '), undefined).read()
  }

  /** A statement to be read in batches. Whoever opens it reads it to its end or closes it. */
  open(sql: string, params: readonly unknown[] = [], options: StatementOptions = {}): Statement {
    return this.#open(sql, params, options)
  }

  /**
   * Runs statements of ours that need no answer in between: they are on their way together, and those behind a
   * failure do not run.
   */
  async runAll(
    statements: readonly InnerStatement[],
    { before = [], ...options }: StatementOptions = {},
  ): Promise<{ readonly outcomes: readonly Outcome[]; readonly error?: unknown }> {
    const last = statements.at(-1)
    if (!last) return { outcomes: [] }
    const { sql, params, hasServerNames } = last
    const all = [...before, ...statements.slice(0, -1)]
    const statement = this.open(sql, params, { ...options, before: all, hasServerNames })
    const outcomes = () => statement.outcomesBefore.slice(before.length)
    try {
      const { rows, completed } = whole(await statement.read())
      const rowCount = completed?.rowCount ?? rows.length
      return { outcomes: [...outcomes(), { rows, command: completed?.command, rowCount }] }
    } catch (error) {
      return { outcomes: outcomes(), error }
    }
  }

  /**
   * Holds back further statements until the server has taken the cancel, which would else hit one of them.
   */
  awaitCancel(cancel: Promise<unknown>): void {
    const taken = Promise.allSettled([this.#cancel, cancel]).then(() => {
      if (this.#cancel === taken) this.#cancel = undefined
    })
    this.#cancel = taken
  }

  async whenIdle(): Promise<void> {
    if (this.isBusy) await new Promise<void>((resolve) => this.#onIdle.push(resolve))
  }

  /**
   * The statements that run now. A cancel is meant for these, and not for any that start before it is
   * confirmed.
   */
  get openStatements(): Statement[] {
    return [...this.#openStatements]
  }

  /** Says good-bye to the server; a statement that still runs loses its socket. Never fails. */
  end(): Promise<void> {
    return hangUp(this.client)
  }

  /** For a connection that is known to be dead: nothing is awaited from the server. */
  destroy(): void {
    this.client.connection.stream.destroy()
    void this.end()
  }

  #open(
    sql: string,
    params: readonly unknown[] | undefined,
    options: StatementOptions = {},
  ): Statement {
    const limit = this.#limitTime()
    const end = (error: unknown): unknown => {
      clearTimeout(limit?.timer)
      this.#openStatements.delete(statement)
      if (this.#aside === statement) this.#aside = undefined
      else this.#noteEffects(sql)
      if (!this.isBusy) for (const resolve of this.#onIdle.splice(0)) resolve()
      return this.owner.hear(
        this,
        limit?.isOver ? asTimeout(error) : withEncodingHint(error, this.client),
      )
    }
    const mayBeSent = () => this.#mayBeSent()
    const { startTrial } = this
    this.startTrial = undefined
    const statement: Statement = new Statement(this.client, sql, params, end, {
      ...options,
      mayBeSent,
      startTrial,
      followsAside: () => !options.isAside && this.#isOnlyAsked,
    })
    if (options.isAside) this.#aside = statement
    else this.#openStatements.add(statement)
    return statement
  }

  #noteEffects(sql: string): void {
    this.mayHaveOtherPath ||= mayChangeSearchPath(sql)
    const isSameTransaction = this.isInTransaction && !/\band\s+chain\b/i.test(sql.slice(0, 200))
    this.hasRead = isSameTransaction && (this.hasRead || !readsNothing(sql))
  }

  /**
   * Whether a new statement is sent while a question aside is still out. Where the server's session may change between
   * the two, a cancel would miss it.
   */
  get #isOnlyAsked(): boolean {
    return !this.changesServer && this.#aside !== undefined && this.#openStatements.size === 1
  }

  #mayBeSent(): Promise<unknown> | undefined {
    const encoding = reportedSetting(this.client, 'client_encoding') ?? 'UTF8'
    const isOurs = isUtf8(encoding)
    if (isOurs || this.isAborted || this.#isSettingEncoding) return this.#cancel
    return this.#setEncoding()
  }

  /**
   * Sets the encoding to UTF-8 again. Many dumps change it, and our texts would then be stored and shown
   * wrongly.
   */
  async #setEncoding(): Promise<void> {
    await this.#cancel
    this.#isSettingEncoding = true
    try {
      await this.run(`SET client_encoding = 'UTF8'`)
    } finally {
      this.#isSettingEncoding = false
    }
  }

  /** Behind a pooler the server knows nothing of the user's limit, unless the statement's transaction has it. */
  #limitTime(): { timer: NodeJS.Timeout; isOver: boolean } | undefined {
    if (!this.isPooled || this.isGuarded || this.appliedTimeoutMs === 0) return undefined
    const limit = {
      isOver: false,
      timer: setTimeout(() => {
        limit.isOver = true
        this.owner.stop(this)
      }, this.appliedTimeoutMs),
    }
    return limit
  }
}

const QUERY_CANCELED = '57014'

/** The server only knows that the statement was cancelled. */
function asTimeout(error: unknown): unknown {
  if (errorInfoOf(error)?.code !== QUERY_CANCELED) return error
  return Object.assign(new Error(STOPPED_BY_TIMEOUT, { cause: error }), { code: QUERY_CANCELED })
}
