// What Ketrel does on data files and DuckDB databases.

import type { DuckDBConnection } from '@duckdb/node-api'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import type { TxnState } from '../../shared/history/txn-state'
import { ConnectionLostError } from '../../shared/errors/connection-lost'
import { withSourceNames } from '../../shared/masking/source-names-in-sql'
import type { QueryResult } from '../../shared/results/query-result'
import type { IntrospectOpts, SchemaInfo } from '../../shared/schema/schema-info'
import { aiReadOpts } from '../ai-read-limits'
import type {
  AiReadOptions,
  EditBatchOutcome,
  ExportBatch,
  QueryOptions,
  SqlEngineDriver,
} from '../driver'
import { unchangedFileIdentity } from '../file-identity'
import { onlyStatement } from '../only-statement'
import { unlessGivenUp } from '../patient-connect'
import {
  AI_NEEDS_ONE_STATEMENT,
  CANCELLED_BY_USER,
  EXPLAIN_NEEDS_ONE_STATEMENT,
  EXPORT_NEEDS_ONE_STATEMENT,
} from '../statement-refusals'
import { DuckdbConnection } from './duckdb-connection'
import { duckdbError, noLongerAt } from './duckdb-error'
import { loadDuckdb } from './duckdb-library'
import { introspectDuckdb } from './introspect'
import { openDuckdb, type OpenDuckdb } from './open-duckdb'
import type { ReportOpening } from './opening-progress'
import { SourceViews } from './source-views'

const REPLACED = 'the database file was replaced or changed by another program'

/**
 * Settings made on main are copied to plans and side. All four members that hold a connection,
 * views included, have to be closed before the instance is.
 */
interface Session extends Pick<OpenDuckdb, 'instance' | 'mainCatalog' | 'database'> {
  readonly views: SourceViews
  readonly main: DuckdbConnection // the user's statements
  readonly plans: DuckdbConnection
  readonly side: DuckdbConnection // look-ups, whose failure must not end a transaction of the user
}

/**
 * A statement first goes through #upToDate, which compares the database file with the one opened
 * and then refreshes the views. Only after that does it run on its own connection: main for
 * queries and exports, plans for EXPLAIN, side for look-ups. Errors of the run pass through
 * explained, which may put a clearer reason in their place.
 */
export class DuckdbDriver implements SqlEngineDriver {
  /**
   * Has to be set before connect, which reads it once as the opening starts.
   */
  onOpening: ReportOpening | undefined
  #session: Session | undefined
  #timeoutMs = 0

  async connect(
    config: ConnectionConfig,
    statementTimeoutMs = 0,
    signal?: AbortSignal,
  ): Promise<string> {
    // A repeated connect first closes the earlier session, so its instance does not stay open.
    await this.disconnect()
    this.#timeoutMs = statementTimeoutMs
    const duckdb = await loadDuckdb()
    const opening = openDuckdb(duckdb, config, { signal, report: this.onOpening })
    // DuckDB looks at a JSON file to its end before it notices an interrupt. Nobody has to wait for that.
    const opened = await unlessGivenUp(opening, signal)
    const files = opened.sources.map(({ path }) => path)
    const connectionOn = (connection: DuckDBConnection) =>
      new DuckdbConnection(duckdb, connection, config.readOnly, opened.timeZone, files)
    const session = {
      ...opened,
      views: new SourceViews(await opened.instance.connect(), opened.sources),
      main: connectionOn(opened.connection),
      plans: connectionOn(await opened.instance.connect()),
      side: connectionOn(await opened.instance.connect()),
    }
    // The other two connections would otherwise plan and look up under different settings than
    // main. Nobody waits for these runs, and the empty catch keeps a failure from becoming an
    // unhandled rejection.
    session.main.onSetting = (sql, params) => {
      for (const other of [session.plans, session.side]) void other.run(sql, params).catch(() => {})
    }
    // Set last, so calls made during the opening are refused as not connected and never see half a
    // session.
    this.#session = session
    return opened.version
  }

  async disconnect(): Promise<void> {
    const session = this.#session
    // Cleared before the first await: a second disconnect returns at once, and new statements are
    // refused while the connections close.
    this.#session = undefined
    if (!session) return
    const connections = [session.side, session.plans, session.main, session.views]
    await Promise.all(connections.map((connection) => connection.close()))
    session.instance.closeSync()
  }

  /** Files are only read, and what is made beside them lives as long as the session. */
  getTxnState(): TxnState {
    return 'none'
  }

  setConnectionGen(): void {}

  lostDuringTransaction(): boolean {
    return false
  }

  async setStatementTimeout(timeoutMs: number): Promise<void> {
    // Read when a call builds its options, so a statement already running keeps its old limit.
    this.#timeoutMs = timeoutMs
  }

  async query(
    sql: string,
    params?: unknown[],
    { maxRows, maxBytes, onRows }: QueryOptions = {},
  ): Promise<QueryResult> {
    const options = { maxRows, maxBytes, onRows, timeoutMs: this.#timeoutMs }
    const result = await this.#onViews(({ main }) => main.run(sql, params, options))
    return { ...result, txnState: 'none' }
  }

  async sidebandQuery(
    sql: string,
    params?: unknown[],
    { timeoutMs = this.#timeoutMs }: { timeoutMs?: number | undefined } = {},
  ): Promise<QueryResult> {
    // An explicit timeout of 0 is passed on as 0; only undefined falls back to the session's
    // limit.
    return this.#onViews(({ side }) => side.run(sql, params, { timeoutMs, readsOnly: true }))
  }

  async aiQuery(sql: string, params?: unknown[], options?: AiReadOptions): Promise<QueryResult> {
    const statement = onlyStatement(sql, 'duckdb', AI_NEEDS_ONE_STATEMENT)
    // The session's timeout comes after the spread, so it wins over one from aiReadOpts.
    const limits = { ...aiReadOpts(options), timeoutMs: this.#timeoutMs }
    const { signal } = options ?? {}
    const result = await this.#onViews(
      ({ side }) => side.run(statement, params, { ...limits, signal, readsOnly: true }),
      { forModel: true },
    )
    // The names are matched against the SQL as it was given, not against the extracted statement.
    return withSourceNames(sql, result, 'duckdb')
  }

  async explain(sql: string, analyze: boolean, params?: unknown[]): Promise<QueryResult> {
    const statement = onlyStatement(sql, 'duckdb', EXPLAIN_NEEDS_ONE_STATEMENT)
    const explainSql = `EXPLAIN ${analyze ? 'ANALYZE ' : ''}${statement}`
    // Plain EXPLAIN only plans, so plansOnly is true. EXPLAIN ANALYZE runs the statement to
    // measure it, so plansOnly is false and readsOnly still holds.
    const options = { timeoutMs: this.#timeoutMs, readsOnly: true, plansOnly: !analyze }
    const result = await this.#onViews(({ plans }) => plans.run(explainSql, params, options))
    return { ...result, txnState: 'none' }
  }

  /**
   * As a generator it does nothing before the first batch is asked for, so even the refusal of
   * several statements appears only then.
   */
  async *streamQueryForExport(sql: string, params: unknown[] = []): AsyncGenerator<ExportBatch> {
    const statement = onlyStatement(sql, 'duckdb', EXPORT_NEEDS_ONE_STATEMENT)
    const { main, views } = await this.#upToDate()
    try {
      // The stream can fail at any batch, so the try has to surround the whole iteration; #onViews
      // waits for a single promise and could not do that.
      yield* main.stream(statement, params)
    } catch (error) {
      throw await explained(error, views)
    }
  }

  async cancelQuery(): Promise<boolean> {
    const { main, plans } = this.#session ?? {}
    // plans is asked only if main had nothing to stop. Without a session both are undefined, and
    // the answer is false.
    return (main?.stop(CANCELLED_BY_USER) || plans?.stop(CANCELLED_BY_USER)) ?? false
  }

  async cancelAux(): Promise<boolean> {
    return this.#session?.side.stop(CANCELLED_BY_USER) ?? false
  }

  async beginTransaction(): Promise<TxnState> {
    return 'none'
  }

  async commitTransaction(): Promise<TxnState> {
    return 'none'
  }

  async rollbackTransaction(): Promise<TxnState> {
    return 'none'
  }

  async commitEditBatch(): Promise<EditBatchOutcome> {
    throw new Error('Rows cannot be edited in a DuckDB data-file session.')
  }

  async introspect(opts?: IntrospectOpts): Promise<SchemaInfo> {
    // Takes #current instead of #upToDate because it updates the views itself, with an option of
    // its own.
    const { mainCatalog, views, main, side } = this.#current
    // Copies are left out only when objects is explicitly false; with no options at all they are
    // included.
    await views.update({ withCopies: opts?.objects !== false })
    const readOn = (connection: DuckdbConnection) =>
      introspectDuckdb(
        { mainCatalog, sources: views.all, rows: (sql) => connection.rows(sql) },
        opts,
      )
    // Only the main one knows the user's temporary tables, but it reads nothing in a failed transaction.
    return main.isBusy ? readOn(side) : readOn(main).catch(() => readOn(side))
  }

  async #onViews<Outcome>(
    work: (session: Session) => Promise<Outcome>,
    reader?: { forModel: boolean },
  ): Promise<Outcome> {
    // Stands outside the try, so a replaced file or a failed update of the views reaches the
    // caller unchanged.
    const session = await this.#upToDate()
    try {
      // The await is needed: without it a rejected promise would leave the method past the catch.
      return await work(session)
    } catch (error) {
      throw await explained(error, session.views, reader)
    }
  }

  async #upToDate(): Promise<Session> {
    // The file is checked first, so views are not refreshed on a database that has gone or
    // changed.
    const session = this.#current
    await session.views.update()
    return session
  }

  /** DuckDB would go on with the rows of a file that was deleted, replaced or overwritten. */
  get #current(): Session {
    const session = this.#open
    // Without a database file there is no identity to compare.
    if (!session.database) return session
    const { path, identity } = session.database
    const found = unchangedFileIdentity(path)
    if (found === identity) return session
    // A missing file is reported as DuckDB's own error, so it does not pass for a lost connection.
    // A file with another identity does count as one, below.
    if (found === undefined) throw duckdbError(noLongerAt(path))
    const lost = new ConnectionLostError(REPLACED)
    // The check comes before the statement is handed to DuckDB, so nothing of it has run.
    lost.unsent = true
    throw lost
  }

  get #open(): Session {
    if (!this.#session) throw new Error('not connected to a DuckDB session')
    return this.#session
  }
}

/**
 * Returns the error instead of throwing it, so callers write "throw await". When learnFrom gives
 * no reason, the original error comes back untouched.
 */
async function explained(
  error: unknown,
  views: SourceViews,
  reader?: { forModel: boolean },
): Promise<unknown> {
  const reason = await views.learnFrom(error, reader)
  return reason === undefined ? error : duckdbError(reason)
}
