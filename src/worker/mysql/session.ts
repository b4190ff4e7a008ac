// One of our sessions on a MySQL server. Every statement goes through `run` or `open`, so the session knows
// whether it is busy, and its owner hears when it is lost.

import type { Socket } from 'node:net'
import type { Connection } from 'mysql2'
import { translatePlaceholders } from '../../shared/engines/translate-placeholders'
import { ConnectionLostError } from '../../shared/errors/connection-lost'
import { errorInfoOf } from '../../shared/errors/error-info'
import { errorText } from '../../shared/errors/error-text'
import type { TxnState } from '../../shared/history/txn-state'
import type { Row } from '../../shared/results/query-result'
import { leadingKeyword, sqlSkeleton } from '../../shared/sql/sql-skeleton'
import { CANCELLED_BY_USER, STOPPED_BY_TIMEOUT, stoppedError } from '../statement-refusals'
import { readCell, toParameter, type ReadCell } from './cells'
import { BLOCK_OF_EDITS } from './edits-together'
import type { ServerSide } from './leftover-session'
import { Statement } from './statement'

// Bits of the status that the server sends with every answer but an error.
const IN_TRANSACTION = 0x1
const SAVES_AT_ONCE = 0x2
const BACKSLASHES_ARE_PLAIN = 0x200
const IN_READ_ONLY_TRANSACTION = 0x2000

const INTERRUPTED = 1317
const OUT_OF_TIME = [3024, 1969] // MySQL, MariaDB

// Anything else may end the open transaction by committing it, as CREATE and CALL do.
const LEAVES_TRANSACTION_OPEN =
  /^(select|with|values|table|insert|replace|update|delete|load|show|explain|describe|desc|savepoint|release|rollback|do|kill)$/

export interface MysqlRunResult {
  readonly rows: Row[]
  readonly changed: number
  readonly insertId: number | string | undefined
}

export class MysqlSession {
  /** The user cancelled what was asked of the session last. */
  isCancelled = false
  /** The time limit that its statements have from us; 0 for none, undefined for the server's own. */
  appliedTimeoutMs: number | undefined
  /** The server's own time limit, in its own unit; known once we have changed it. */
  ownTimeLimit: number | undefined
  /** How the server lists this session. Undefined where that is not known, as behind a proxy. */
  serverSide: ServerSide | undefined
  /** The database that a USE has chosen, as far as the server reports that. */
  usedDatabase: string | undefined
  /** How it reads SQL and bends values, as long as that is known. */
  sqlMode: string | undefined
  /** Whether an INSERT may return its row, as far as the server has not refused that. */
  knowsReturning = true
  /** Whether it runs a block of statements, as far as it has not refused one. */
  knowsBlocks = true
  lastAnswerAt = Date.now()
  /** How many warnings the last statement has left. The server keeps them until the next statement. */
  warnings = 0
  #rowCount = -1 // what ROW_COUNT() would answer
  #usersRowCount: number | undefined // the same, after the user's last statement
  #isUsersLast = true
  readonly #statements = new Set<Statement>()
  /** The statement that the server just answered with an error, until we know that the session lives on. */
  #failed: { readonly sql: string; readonly message: string } | undefined
  #mayHaveOtherCharacters = true // a server may choose them when a session begins
  #setCharacters = BEGIN_CHARACTERS
  #kill: Promise<unknown> | undefined
  #preparedWith: string | undefined

  /** `onLost` is called with the reason when the session breaks, and returns the error for its readers. */
  constructor(
    private readonly client: Connection,
    public onLost: (session: MysqlSession, reason: string) => ConnectionLostError,
  ) {
    client.on('error', ({ code, message }: NodeJS.ErrnoException) => {
      const isClosed = code === 'PROTOCOL_CONNECTION_LOST'
      const reason = isClosed ? 'the server closed the connection' : message
      this.fail(this.onLost(this, this.#failed?.message ?? reason))
    })
  }

  get threadId(): number {
    return this.client.threadId
  }

  get usesTls(): boolean {
    return 'encrypted' in this.#socket // only the sockets of TLS have it
  }

  get isBusy(): boolean {
    return this.#statements.size > 0
  }

  get openStatements(): Statement[] {
    return [...this.#statements]
  }

  /** How much the server has sent so far. */
  get bytesRead(): number {
    return this.#socket.bytesRead
  }

  get txnState(): TxnState {
    return this.#status & IN_TRANSACTION && !this.preparedWith ? 'active' : 'none'
  }

  /**
   * The XA PREPARE after which the transaction no longer belongs to the session: it outlives that, until somebody
   * ends it by its name.
   */
  get preparedWith(): string | undefined {
    return this.#status & IN_TRANSACTION ? this.#preparedWith : undefined
  }

  notePrepared(sql: string): void {
    const [, verb] =
      /^xa (prepare|commit|rollback|start|begin)\b/.exec(sqlSkeleton(sql, 'mysql')) ?? []
    if (verb !== undefined) this.#preparedWith = verb === 'prepare' ? sql : undefined
  }

  get isInWritableTransaction(): boolean {
    return this.txnState === 'active' && !(this.#status & IN_READ_ONLY_TRANSACTION)
  }

  /** Whether each statement commits by itself while no transaction is open. */
  get savesAtOnce(): boolean {
    return (this.#status & SAVES_AT_ONCE) !== 0
  }

  /** Whether a backslash within quotes escapes the next character. */
  get backslashEscapes(): boolean {
    return !(this.#status & BACKSLASHES_ARE_PLAIN)
  }

  /**
   * What ROW_COUNT() should answer to the user, if a statement of ours came after the user's last one, or
   * comes before the next.
   */
  get lostRowCount(): number | undefined {
    const isLost = !this.#isUsersLast || this.#mayHaveOtherCharacters
    return isLost ? this.#usersRowCount : undefined
  }

  /** Notes that the statement which just ended was the user's. After a failure we have sent one of ours. */
  noteUsersStatement({ hasFailed }: { hasFailed: boolean }): void {
    this.#usersRowCount = hasFailed ? -1 : this.#rowCount
    this.#isUsersLast = !hasFailed
  }

  /** The transaction may be saved by now, although the server has not said so. */
  get mayBeCommitting(): boolean {
    return [...this.#statements, ...(this.#failed ? [this.#failed] : [])].some(
      ({ sql }) =>
        !sql.startsWith(BLOCK_OF_EDITS) &&
        !LEAVES_TRANSACTION_OPEN.test(leadingKeyword(sql, 'mysql')),
    )
  }

  /** For our own statements with few rows; for the user's see `readBounded`. */
  async run(sql: string, params?: readonly unknown[]): Promise<MysqlRunResult> {
    const statement = this.open(sql, params)
    const rows: Row[] = []
    for (let next = await statement.next(); next; next = await statement.next()) {
      rows.push(...next.rows)
    }
    return { rows, changed: statement.affectedRows, insertId: statement.insertId }
  }

  /** Runs a block of statements that return rows. Resolves to those of each that has run, and what ended the block. */
  async runBlock(sql: string): Promise<{ readonly results: Row[][]; readonly error?: unknown }> {
    const statement = this.open(sql)
    const rows: Row[][] = []
    const results = () =>
      statement.columnsOfResults.flatMap((columns, index) =>
        columns.length > 0 ? [rows[index] ?? []] : [],
      )
    try {
      for (let next = await statement.next(); next; next = await statement.next()) {
        ;(rows[next.resultIndex] ??= []).push(...next.rows)
      }
      return { results: results() }
    } catch (error) {
      const arrived = results()
      // The server announces the rows of an INSERT before it finds that their key is taken.
      if (arrived.at(-1)?.length === 0) arrived.pop()
      return { results: arrived, error }
    }
  }

  /** The statement with its values, as it is sent. */
  written({ sql, params = [] }: { sql: string; params?: readonly unknown[] | undefined }): string {
    const { backslashEscapes } = this
    const translated = translatePlaceholders(sql, params, { backslashEscapes })
    if (translated.params.length === 0) return translated.sql
    return this.client.format(translated.sql, translated.params.map(toParameter))
  }

  /**
   * Sends a statement, which the caller has to read to its end. If there are `params`, even an empty list,
   * they replace $1 and so on.
   */
  open(sql: string, params?: readonly unknown[], cells: ReadCell = readCell): Statement {
    this.#keepCharacters()
    const { backslashEscapes } = this
    const translated = params && translatePlaceholders(sql, params, { backslashEscapes })
    const statement: Statement = new Statement(this.client, translated?.sql ?? sql, (error) =>
      this.#finish(statement, error),
    )
    this.#statements.add(statement)
    this.#isUsersLast = false
    try {
      statement.send(translated?.params ?? [], cells)
    } catch (error) {
      statement.finish(error) // the client could not write a value into the statement
    }
    return statement
  }

  /** No further statement starts before the kill was answered: it would hit that one. */
  awaitKill(kill: Promise<unknown>): void {
    this.#kill = kill.catch(() => {})
  }

  /** What still runs ends with this error. */
  fail(error: ConnectionLostError): void {
    for (const statement of this.#statements) statement.finish(error)
  }

  close(reason = new ConnectionLostError('the connection was closed')): void {
    this.fail(reason)
    this.client.destroy()
    this.#socket.destroy() // the client only says that it will send no more, and the server would go on sending
  }

  /** The user or the server may have chosen a character set that lacks what the next texts hold. */
  #keepCharacters(): void {
    if (!this.#mayHaveOtherCharacters) return
    this.#mayHaveOtherCharacters = false
    // The next statement follows at once, so a kill that hits this must end the session. Very old and similar
    // servers may refuse it, and know no other characters.
    this.client.query(this.#setCharacters).on('error', (error: unknown) => {
      if (errorInfoOf(error)?.errno === INTERRUPTED) this.client.destroy()
    })
    this.#setCharacters = KEEP_CHARACTERS
  }

  get #socket(): Socket {
    return (this.client as unknown as { stream: Socket }).stream
  }

  get #status(): number {
    return (this.client as unknown as { serverStatus: number }).serverStatus
  }

  async #finish(statement: Statement, error: unknown): Promise<unknown> {
    const info = errorInfoOf(error)
    this.#statements.delete(statement)
    this.warnings = statement.warnings
    this.usedDatabase = statement.usedDatabase ?? this.usedDatabase
    this.#rowCount = error === undefined ? statement.rowCount : -1
    this.#mayHaveOtherCharacters ||=
      statement.hasChangedCharacters || maySetCharacters(statement.sql)
    if (/sql_mode/i.test(statement.sql) || runsText(statement.sql)) this.sqlMode = undefined
    this.lastAnswerAt = Date.now()
    await this.#kill
    if (error === undefined || error instanceof ConnectionLostError) return error
    if (statement.sql !== READ_STATUS) {
      // An error does not tell the state of the transaction, which a deadlock for one has ended, nor whether it
      // was the server's last word: a procedure may choose any number for its own errors.
      this.#failed = { sql: statement.sql, message: errorText(error) }
      const failure: unknown = await this.run(READ_STATUS).catch((failure: unknown) => failure)
      this.#failed = undefined
      if (failure instanceof ConnectionLostError) return failure
    }
    if (OUT_OF_TIME.includes(info?.errno ?? 0)) {
      return stoppedError(STOPPED_BY_TIMEOUT, error)
    }
    const isOurs = info?.errno === INTERRUPTED && this.isCancelled
    return isOurs ? stoppedError(CANCELLED_BY_USER, error) : error
  }
}

const READ_STATUS = 'DO 0' // does nothing, and keeps the warnings for SHOW WARNINGS

// How texts are compared is left to the server: its tables and variables have its own way, and a view, trigger
// or routine keeps the one of the session that made it.
const BEGIN_CHARACTERS = 'SET NAMES utf8mb4'

// The user may choose another way to compare, unless that would lose characters.
const KEEP_CHARACTERS = `SET character_set_client = utf8mb4, character_set_results = utf8mb4,
  collation_connection = IF(@@character_set_connection = 'utf8mb4', @@collation_connection,
    COLLATION(CONVERT('' USING utf8mb4)))`

/**
 * Whether a statement may change the character set. Old servers do not report that, and others not when a
 * collation is set.
 */
function maySetCharacters(sql: string): boolean {
  if (runsText(sql)) return true
  const keyword = leadingKeyword(sql, 'mysql') // empty for a comment that the server runs
  return (keyword === 'set' || keyword === '') && /names|char|collation/i.test(sql)
}

/** Whether a statement runs others, whose text is not known here. */
function runsText(sql: string): boolean {
  return /^(?:call|execute)$/.test(leadingKeyword(sql, 'mysql'))
}
