// One of our sessions on a PostgreSQL server. Every statement goes through `run` or `open`, so the session
// knows whether it is busy and its owner hears of every sign of life and of every farewell.

import type pg from 'pg'
import type { TxnState } from '../../shared/history/txn-state'
import type { Row } from '../../shared/results/query-result'
import { sqlSkeleton } from '../../shared/sql/sql-skeleton'
import { KeptRole } from './kept-role'
import { Statement, whole } from './statement'

const COMMITS = /^(?:commit|end|prepare transaction)\b/

export type SessionRole = 'primary' | 'control' | 'aux'

export interface RunResult {
  readonly rows: Row[]
  readonly command: string | undefined
  readonly rowCount: number
}

export class PostgresSession {
  /** The server process behind the session: what a cancel is aimed at. */
  backendPid: number | undefined
  /** The statement timeout that the session is known to have. */
  appliedTimeoutMs: number | undefined
  readonly keptRole: KeptRole = new KeptRole(this)
  /** In a transaction that is there to guard one statement: for everybody else, none is open. */
  isGuarded = false
  /** The server tells whether a transaction has written, which very old and similar servers do not. */
  tellsWrites = false
  readonly #openStatements = new Set<Statement>()
  readonly #onIdle: (() => void)[] = []

  /** `onAnswer` hears how each statement ended, and gives the error that its reader gets. */
  constructor(
    readonly role: SessionRole,
    readonly client: pg.Client,
    private readonly onAnswer: (session: PostgresSession, error: unknown) => unknown,
  ) {}

  get isBusy(): boolean {
    return this.#openStatements.size > 0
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

  /** For our own statements with few rows; for the user's see `readBounded`. */
  async run(sql: string, params?: readonly unknown[]): Promise<RunResult> {
    const { rows, completed } = whole(await this.open(sql, params).read())
    return { rows, command: completed?.command, rowCount: completed?.rowCount ?? rows.length }
  }

  /** Statements of ours in one message: when one fails, those behind it do not run. */
  async runTogether(...statements: string[]): Promise<void> {
    await this.#open(statements.join('; '), undefined).read()
  }

  /** A statement to be read in batches. Whoever opens it reads it to its end or closes it. */
  open(sql: string, params: readonly unknown[] = []): Statement {
    return this.#open(sql, params)
  }

  async whenIdle(): Promise<void> {
    if (this.isBusy) await new Promise<void>((resolve) => this.#onIdle.push(resolve))
  }

  /** Those running now: what a cancel is meant for, whatever has started when it is confirmed. */
  get openStatements(): Statement[] {
    return [...this.#openStatements]
  }

  /** Says good-bye to the server; a statement that still runs loses its socket. Never fails. */
  async end(): Promise<void> {
    await this.client.end().catch(() => {})
  }

  /** For a connection that is known to be dead: nothing is awaited from the server. */
  destroy(): void {
    this.client.connection.stream.destroy()
    void this.end()
  }

  #open(sql: string, params: readonly unknown[] | undefined): Statement {
    const statement: Statement = new Statement(this.client, sql, params, (error) => {
      this.#openStatements.delete(statement)
      if (!this.isBusy) for (const resolve of this.#onIdle.splice(0)) resolve()
      return this.onAnswer(this, error)
    })
    this.#openStatements.add(statement)
    return statement
  }
}
