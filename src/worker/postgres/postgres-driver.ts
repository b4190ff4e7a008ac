// What Ketrel does on PostgreSQL.

import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { POOLED_BY_TRANSACTION, type Pooling } from '../../shared/connections/pooling'
import { beforeSending, ConnectionLostError } from '../../shared/errors/connection-lost'
import { withNotices } from '../../shared/errors/failure-notices'
import type { TxnState } from '../../shared/history/txn-state'
import { dateOrderOf } from '../../shared/imports/iso-dates'
import type { DdlApplyRequest, DdlApplyResult } from '../../shared/jobs/ddl'
import type { CsvExportOptions } from '../../shared/exports/export-job'
import type { ImportJobSpec, ImportResult } from '../../shared/imports/import-job'
import { withSourceNames } from '../../shared/masking/source-names-in-sql'
import type { PgNotification } from '../../shared/notifications/listen-notify'
import type { PgNotice, QueryResult } from '../../shared/results/query-result'
import type { IntrospectOpts, SchemaInfo } from '../../shared/schema/schema-info'
import { isReplaySafeSql } from '../../shared/sql/replay-safe-sql'
import { isTxnExemptSql } from '../../shared/sql/is-txn-exempt-sql'
import { runnerOfHiddenSql } from '../../shared/sql/lasting-calls'
import { pgReadOnlyEscapeReason } from '../../shared/sql/read-only-escape-reason'
import { isSetRoleSql, roleOf } from '../../shared/sql/set-role-sql'
import { isSingleSqlStatement } from '../../shared/sql/split-statements'
import type {
  AiReadOptions,
  EditBatchOutcome,
  EngineDriver,
  ExportBatch,
  GridEdit,
  QueryOptions,
  SidebandOptions,
  SqlEngineDriver,
} from '../driver'
import { runEditBatch } from '../edit-batch'
import type { ImportHooks } from '../imports/import-progress'
import { untilStopped } from '../side-reads'
import {
  AI_NEEDS_ONE_STATEMENT,
  EXPORT_WOULD_WRITE_AGAIN,
  ONLY_READS_HERE,
  TRANSACTION_ABORTED,
} from '../statement-refusals'
import { applyDdl } from './apply-ddl'
import { asksForGenericPlan } from './asks-for-generic-plan'
import { commit } from './atomic-change'
import { PostgresConnection } from './connection'
import { editSession } from './edit-session'
import { runExplain, sparingTransaction } from './explain'
import { withFailureDetails } from './failure-details'
import { encodingNotices } from './foreign-encoding'
import { guarded, type Frame } from './guarded-run'
import { runImport } from './import/run-import'
import { introspectPostgres } from './introspect'
import { PgListener } from './listener'
import { Notices } from './notices'
import { callsWriter } from './may-write-by-function'
import { readBounded, streamRows } from './reads'
import { refuseOwnFunctions } from './refuse-own-functions'
import { watchUnfinishedIndex } from './unfinished-index'
import { withFullNames } from './with-full-names'
import { reportedSetting } from './reported-settings'
import { SafeRuns } from './safe-run/safe-runs'
import type { PostgresSession } from './session'

/**
 * Runs statements, edits, imports, exports and schema reads against a PostgreSQL server, splitting
 * them between two sessions of one connection. The user's work takes turns on the primary session,
 * which holds any open transaction; side queries, AI reads, introspection and notifications queue
 * for the side session. A statement generally gets a guard first, then runs inside it through a
 * bounded or streaming read, and the transaction state is read from the connection afterwards. The
 * primary paths share one notice buffer, so they empty it before running and take from it
 * afterwards. The listener stands apart and is given just a way to read the current config.
 */
const AI_TIMEOUT_MS = 30_000
// All side reads wait in one queue, so one that waits for another transaction would hold up the rest.
const SIDE_LOCK_TIMEOUT_MS = 2_000

export class PostgresDriver implements SqlEngineDriver {
  /**
   * The listener gets a function and not the config itself, because the config changes with a
   * later connect.
   */
  constructor(
    readonly connection = new PostgresConnection(),
    readonly listener = new PgListener(() => connection.config),
    readonly safeRuns = new SafeRuns(connection),
  ) {}

  async connect(
    config: ConnectionConfig,
    statementTimeoutMs?: number,
    signal?: AbortSignal,
    tried?: EngineDriver,
  ): Promise<string> {
    // Closed before the connection takes the new config, so no channel of the previous server is
    // still heard once the new one is in use.
    await this.listener.close()
    // Only a driver of this same class has a connection that can be handed on; with any other, or
    // none, nothing is passed.
    const opened = tried instanceof PostgresDriver ? tried.connection : undefined
    return this.connection.connect(config, statementTimeoutMs, signal, opened)
  }

  async disconnect(): Promise<void> {
    // Both closings start together. If one fails, the promise rejects at once while the other
    // carries on.
    await Promise.all([this.connection.disconnect(), this.listener.close()])
  }

  get backslashEscapes(): boolean | undefined {
    return this.connection.backslashEscapes
  }

  get usesTls(): boolean | undefined {
    return this.connection.usesTls
  }

  get pooling(): Pooling | undefined {
    return this.connection.pooling
  }

  /**
   * Undefined means that the state can't be told now, because the connection is closed or has a
   * holder. It must not be read as "no transaction".
   */
  getTxnState(): TxnState | undefined {
    const { isOpen, holder, txnState } = this.connection
    return isOpen && !holder ? txnState : undefined
  }

  /**
   * Edit batches, structure changes and imports name the generation they were made for, and
   * `writeOnPrimary` gets it along with the work.
   */
  setConnectionGen(generation: number): void {
    this.connection.generation = generation
    this.connection.followSearchPath()
  }

  lostDuringTransaction(): boolean {
    return this.connection.lostInTxn
  }

  async setStatementTimeout(timeoutMs: number): Promise<void> {
    this.connection.readiness.setStatementTimeout(timeoutMs)
  }

  query(sql: string, params?: unknown[], options: QueryOptions = {}): Promise<QueryResult> {
    // A role counts as taken only when the application itself sends the SET ROLE; the same
    // statement typed by the user goes through as ordinary SQL.
    const takesRole = options.internal === true && isSetRoleSql(sql)
    const query = (primary: PostgresSession) =>
      this.#query(primary, sql, params, options, takesRole)
    // Passed as a function, so the SQL is examined only if `usePrimary` needs the answer. A
    // question of the application passes without a look at its text.
    const onlyReads = () => isOurQuestion(options) || isReplaySafeSql(sql, 'postgres')
    return this.connection.usePrimary(query, { takesRole, onlyReads })
  }

  async #query(
    primary: PostgresSession,
    sql: string,
    params: unknown[] | undefined,
    options: QueryOptions,
    takesRole: boolean,
  ): Promise<QueryResult> {
    const { connection } = this
    const { maxRows, maxBytes, autoBegin, internal, fullNames, onRows } = options
    primary.keptRole.noteStatement(sql)
    // PostgreSQL refuses some statements inside a transaction block, VACUUM among them, so an
    // exempt statement opens none even with `autoBegin`.
    const begins = autoBegin === true && !isTxnExemptSql(sql)
    const takesFrame = !fullNames && !asksForGenericPlan(sql)
    // The guard is set up before the user's statement goes out. `beforeSending` wraps this stretch
    // so that a connection lost here can be told from one lost while the statement ran.
    const guard = await beforeSending(() => connection.guard(primary, sql, { begins, takesFrame }))
    // A concurrent index build that fails leaves an invalid index behind. The state is read after
    // the guard, which may have begun a transaction, and such a build can't run inside one. The
    // pattern also matches the word in a string or comment, so it is no more than a first sieve.
    const buildsBeside = !internal && /\bconcurrently\b/i.test(sql) && primary.txnState === 'none'
    const unfinishedIndex = buildsBeside
      ? await beforeSending(() => watchUnfinishedIndex(primary, sql))
      : undefined
    // Drops what earlier work and the guard left in the buffer, so the result carries the notices
    // of this statement.
    connection.notices.take()
    const startedAt = performance.now()
    // With `internal` and `isRead` the read is small and has server names. With `internal` alone
    // it has neither, and no aliases. A statement of the user has aliases only.
    const limits = {
      maxRows,
      maxBytes,
      onRows,
      isSmall: isOurQuestion(options),
      hasServerNames: isOurQuestion(options),
      hasAliases: !internal,
    }
    // The default also applies when `read` passes on an undefined frame, so a plain run uses the
    // guard's frame and an internal one can be given another.
    const readRows = (frame = guard.frame) =>
      readBounded(connection, primary, sql, params, { ...limits, frame })
    const read = (frame?: Frame) =>
      fullNames ? withFullNames(primary, () => readRows(frame)) : readRows(frame)
    try {
      const result = await guarded(guard, () =>
        internal ? sparingTransaction(primary, read) : read(),
      )
      // Whoever chose a schema in the window sees it there at once, also in a transaction that has read nothing.
      if (internal) primary.hasRead = primary.isInTransaction
      // Noted after the run has succeeded: a refused SET ROLE must not change the role that the
      // connection believes it has.
      if (takesRole) {
        primary.keptRole.noteTaken(sql)
        connection.noteRole(roleOf(sql))
      }
      const durationMs = performance.now() - startedAt
      const notices = [...connection.notices.take(), ...encodingNotices(primary.client)]
      // Sent along only when it differs from MDY, so a missing `dateOrder` means MDY. With month
      // first nothing is added; with day first the field is there.
      const dateOrder = dateOrderOf(reportedSetting(primary.client, 'DateStyle'))
      return {
        ...result,
        durationMs,
        ...(notices.length > 0 && { notices }),
        txnState: connection.txnState,
        ...(dateOrder !== 'MDY' && { dateOrder }),
        ...(connection.backslashEscapes && { backslashEscapes: true }),
      }
    } catch (error) {
      // Taken on failure too, so that the notices go out with the error and don't turn up under
      // the next statement.
      const notices = connection.notices.take()
      // Asks after the failure whether an index was left unfinished. It gives undefined when no
      // build was watched, and then no warning is added.
      const message = await unfinishedIndex?.()
      if (message !== undefined) notices.push({ severity: 'WARNING', message })
      throw withNotices(withFailureDetails(error, sql), notices)
    }
  }

  /**
   * With `timeoutMs` the statement runs as a guarded read under time and lock limits. Without it,
   * it runs under a plain guard, where `lockTimeoutMs`, `readsTables` and `followsPath` have no
   * effect and notices are collected for a change.
   */
  sidebandQuery(
    sql: string,
    params?: unknown[],
    {
      timeoutMs,
      lockTimeoutMs = SIDE_LOCK_TIMEOUT_MS,
      isChange,
      readsTables,
      followsPath,
    }: SidebandOptions = {},
  ): Promise<QueryResult> {
    const run = async (aux: PostgresSession) => {
      const startedAt = performance.now()
      // An index that the limit stops half-built stays behind as an invalid one.
      if (isChange) await this.connection.readiness.liftTimeout(aux)
      // Compared with undefined because 0 is a limit as well: `Math.max(1, 0)` gives 1 ms, whereas
      // PostgreSQL takes a timeout of 0 as no limit at all.
      if (timeoutMs !== undefined) {
        const limits = {
          timeoutMs: Math.max(1, timeoutMs),
          lockTimeoutMs,
          isSmall: true,
          hasServerNames: !readsTables,
          followsPath,
        }
        const result = await this.connection.readGuarded(aux, sql, params, limits)
        return { ...result, durationMs: performance.now() - startedAt }
      }
      const guard = await this.connection.guard(aux, sql)
      // PostgreSQL only warns when it skips what it was told to do, such as the VACUUM of another's table.
      const notices = new Notices()
      // Kept in a constant because `off` removes a handler only when it gets the same function
      // that `on` got.
      const hear = (notice: Parameters<Notices['add']>[0]) => notices.add(notice)
      // Attached after the guard is set up, so notices from that step are not reported as the
      // statement's own.
      if (isChange) aux.client.on('notice', hear)
      try {
        const read = () => readBounded(this.connection, aux, sql, params)
        const result = await guarded(guard, read)
        const heard = notices.take()
        return {
          ...result,
          durationMs: performance.now() - startedAt,
          ...(heard.length > 0 && { notices: heard }),
        }
      } finally {
        // The session outlives this call, so a handler left on it would go on collecting for later
        // statements. Removing one that was never attached does nothing.
        aux.client.off('notice', hear)
      }
    }
    return this.connection.sideSession.use(run, { isRead: timeoutMs !== undefined })
  }

  /**
   * Checks that need only the text come first and refuse without waiting for the side session.
   * Those that depend on the session or the database follow once it is held.
   */
  async aiQuery(
    sql: string,
    params?: unknown[],
    { maxRows, reader, signal }: AiReadOptions = {},
  ): Promise<QueryResult> {
    // Two statements in one text, such as `SELECT 1; SELECT 2`, are refused before anything else
    // is judged.
    if (!isSingleSqlStatement(sql)) throw new Error(AI_NEEDS_ONE_STATEMENT)
    const reason = pgReadOnlyEscapeReason(sql)
    if (reason !== null) throw new Error(`${ONLY_READS_HERE} (${reason} is not allowed)`)
    const read = async (aux: PostgresSession) => {
      const startedAt = performance.now()
      // Looked for only when this session can reach files; for other sessions the runner is null
      // and the read goes on.
      const runner = aux.reachesFiles ? runnerOfHiddenSql(sql) : null
      if (runner !== null) throw new Error(`${ONLY_READS_HERE} (${runner} is not allowed)`)
      // Applies when a model is to read the rows; other readers skip this check.
      if (reader === 'model') await refuseOwnFunctions(aux, sql)
      const result = await this.connection.readGuarded(aux, sql, params, {
        timeoutMs: AI_TIMEOUT_MS,
        lockTimeoutMs: SIDE_LOCK_TIMEOUT_MS,
        maxRows,
        rowCeiling: maxRows,
        followsPath: true,
      })
      return withSourceNames(sql, { ...result, durationMs: performance.now() - startedAt })
    }
    // `cancelAux` stops whatever the side session is running. That is why `untilStopped` is
    // entered inside `use`: by then the running statement is this read and not one that was ahead
    // in the queue.
    const cancel = () => this.cancelAux()
    const stoppable = (aux: PostgresSession) => untilStopped(signal, cancel, () => read(aux))
    return this.connection.sideSession.use(stoppable, { isRead: true })
  }

  explain(sql: string, analyze: boolean, params?: unknown[]): Promise<QueryResult> {
    return this.connection.usePrimary((primary) => this.#explain(primary, sql, analyze, params))
  }

  /**
   * `runExplain` builds the statement to send and hands it back with its frame for `readBounded`.
   * The guard is told that the work is undone, since EXPLAIN ANALYZE really executes the
   * statement.
   */
  async #explain(
    primary: PostgresSession,
    sql: string,
    analyze: boolean,
    params: unknown[] | undefined,
  ): Promise<QueryResult> {
    const { connection } = this
    const guard = await connection.guard(primary, sql, { isUndone: true })
    const startedAt = performance.now()
    connection.notices.take()
    try {
      const plan = await guarded(guard, () =>
        runExplain(primary, sql, analyze, (explainSql, frame) =>
          readBounded(connection, primary, explainSql, params, { frame }),
        ),
      )
      const durationMs = performance.now() - startedAt
      return { ...plan, durationMs, txnState: connection.txnState }
    } catch (error) {
      throw withNotices(withFailureDetails(error), connection.notices.take())
    } finally {
      // A plan is returned without notices, so they are dropped here. After a failure the error
      // has already taken them and the buffer is empty.
      connection.notices.take()
    }
  }

  /**
   * Takes its turn by hand, because the session must stay held between batches for as long as the
   * consumer reads. A consumer that stops early still triggers both `finally` blocks; nothing runs
   * before the first batch is asked for.
   */
  async *streamQueryForExport(
    sql: string,
    params?: unknown[],
    csv?: CsvExportOptions,
    isOfTable?: boolean,
  ): AsyncGenerator<ExportBatch> {
    const { connection } = this
    const endTurn = await beforeSending(() => connection.takePrimary())
    try {
      // Inside the `try`, so a failed check-out still gives the turn back.
      const primary = await beforeSending(() => connection.checkOut())
      // A file takes as long as it takes, and can be cancelled.
      await connection.readiness.liftTimeout(primary)
      const guard = await connection.guard(primary, sql)
      try {
        // The rows of the user's own statement were read before, when its functions did their work.
        const mayWrite = !isOfTable && !primary.isGuarded && !connection.config?.readOnly
        const ask = async (question: string, names: unknown[]) =>
          (await primary.ask(question, names)).rows
        // The database is asked only if the export could write. For a table's rows, a guarded
        // session or a read-only connection `mayWrite` is false and the question is skipped.
        if (mayWrite && (await callsWriter(primary, sql, ask))) {
          throw new Error(
            `${EXPORT_WOULD_WRITE_AGAIN} A function that only reads can be declared STABLE.`,
          )
        }
        yield* streamRows(connection, primary, sql, params, csv)
        // Reached only after the last row. An error or an early stop goes straight to `end`,
        // without keeping.
        await guard.keep()
      } finally {
        // Ends before the turn is given up, so the next user of the primary session doesn't start
        // within this guard.
        await guard.end()
      }
    } finally {
      endTurn()
    }
  }

  cancelQuery(): Promise<boolean> {
    return this.connection.cancel('primary')
  }

  cancelAux(): Promise<boolean> {
    return this.connection.cancel('aux')
  }

  beginTransaction(): Promise<TxnState> {
    return this.#control((primary) => this.connection.begin(primary))
  }

  async commitTransaction(): Promise<TxnState> {
    // The server would roll back and call it a success.
    if (this.connection.txnState === 'error') throw new Error(TRANSACTION_ABORTED)
    return this.#control(commit)
  }

  rollbackTransaction(): Promise<TxnState> {
    // Outside a transaction PostgreSQL answers ROLLBACK with a warning and not an error.
    return this.#control((primary) => primary.run('ROLLBACK'))
  }

  async commitEditBatch(generation: number, updates: GridEdit[]): Promise<EditBatchOutcome> {
    // The transaction state is read inside the callback, when the turn has come, because work
    // ahead in the queue may have changed it.
    const outcome = await this.connection.writeOnPrimary('edit batch', generation, (primary) =>
      runEditBatch(editSession(primary, updates), primary.txnState, updates),
    )
    // The outcome is spread last, so a `state` of its own would win over the connection's.
    return { state: this.connection.txnState, ...outcome }
  }

  applyDdl({ connectionGen, ...statements }: DdlApplyRequest): Promise<DdlApplyResult> {
    const { connection } = this
    return connection.writeOnPrimary('structure change', connectionGen, async (primary) => {
      await connection.readiness.liftTimeout(primary) // a half-built index would stay behind as an invalid one
      return applyDdl(primary, statements)
    })
  }

  async runImport(job: ImportJobSpec, hooks: ImportHooks): Promise<Omit<ImportResult, 'jobId'>> {
    const { connection } = this
    // Tells a failure before the import from one during it: it stays false while waiting for the
    // turn and while the timeout is lifted.
    let hasBegun = false
    try {
      return await connection.writeOnPrimary('import', job.connectionGen, async (primary) => {
        // The statement timeout is meant for queries and could stop a long import halfway.
        await connection.readiness.liftTimeout(primary)
        hasBegun = true
        return runImport(primary, job, hooks)
      })
    } catch (error) {
      // A connection lost while the timeout is lifted, with no transaction open, gives a result
      // with 0 rows. If the loss took an open transaction with it, or the import had begun, the
      // error is thrown on.
      const isOurs = error instanceof ConnectionLostError && !connection.lostInTxn
      if (hasBegun || !isOurs) throw error
      // Nothing was sent, so this is a plain failure. A lost connection would make the user look for rows
      // that may be there.
      return { ok: false, rowsRead: 0, rowsImported: 0, error: { message: error.message } }
    }
  }

  introspect(opts?: IntrospectOpts): Promise<SchemaInfo> {
    // Reads on the side session, so the schema can load while the primary session is busy, but it
    // queues with the other side reads.
    return this.connection.sideSession.use((aux) => introspectPostgres(aux, opts), { isRead: true })
  }

  async listen(channel: string): Promise<void> {
    if (!this.connection.isOpen) throw new Error('not connected')
    // LISTEN belongs to one server session, and a pooler that works by transaction may give the
    // next transaction another one, so notifications would be missed.
    if (this.pooling === 'transaction') throw new Error(`LISTEN: ${POOLED_BY_TRANSACTION}`)
    await this.listener.listen(channel)
  }

  unlisten(channel: string): Promise<void> {
    return this.listener.unlisten(channel)
  }

  /** Sent at once, also while a transaction of the user is open. */
  async notify(channel: string, payload: string): Promise<void> {
    // The function is used because the NOTIFY command takes no parameters; this way channel and
    // payload need no quoting.
    await this.connection.sideSession.use((aux) =>
      aux.ask('SELECT pg_notify($1, $2)', [channel, payload]),
    )
  }

  setNoticeListener(listener: (notice: PgNotice) => void): void {
    this.connection.notices.listener = listener
  }

  setNotificationListener(listener: (notification: PgNotification) => void): void {
    this.listener.listener = listener
  }

  /**
   * The result of `run` is dropped and the state is read afterwards, so callers get the state
   * after the change. If `run` fails, the error passes through and no state is returned.
   */
  async #control(run: (primary: PostgresSession) => Promise<unknown>): Promise<TxnState> {
    await this.connection.usePrimary(run)
    return this.connection.txnState
  }
}

/** A question of the application about the database, and not about rows. */
function isOurQuestion({ internal = false, isRead = false }: QueryOptions): boolean {
  // Both flags are needed: `{ internal: true }` alone gives false, since `isRead` then defaults to
  // false.
  return internal && isRead
}
