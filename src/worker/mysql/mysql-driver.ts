// What Ketrel does on MySQL and MariaDB.

import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { MYSQL } from '../../shared/engines/sql-dialect'
import { beforeSending } from '../../shared/errors/connection-lost'
import { errorInfoOf } from '../../shared/errors/error-info'
import { errorText } from '../../shared/errors/error-text'
import { withNotices } from '../../shared/errors/failure-notices'
import { isServerAnswer } from '../../shared/errors/server-answer'
import type { TxnState } from '../../shared/history/txn-state'
import { withSourceNames } from '../../shared/masking/source-names-in-sql'
import type { PgNotice, QueryResult } from '../../shared/results/query-result'
import type { IntrospectOpts, SchemaInfo } from '../../shared/schema/schema-info'
import { isTxnExemptSql } from '../../shared/sql/is-txn-exempt-sql'
import { splitSqlStatements } from '../../shared/sql/split-statements'
import { aiReadOpts } from '../ai-read-limits'
import type {
  AiReadOptions,
  EditBatchOutcome,
  EngineDriver,
  ExportBatch,
  GridEdit,
  QueryOptions,
  SqlEngineDriver,
} from '../driver'
import { runEditBatch } from '../edit-batch'
import type { CsvExportOptions } from '../../shared/exports/export-job'
import type { BoundedResult, ReadOptions } from '../keep-rows'
import { onlyStatement } from '../only-statement'
import { mysqlPlanToJson } from '../plans/mysql-plan'
import { untilStopped } from '../side-reads'
import {
  AI_NEEDS_ONE_STATEMENT,
  EXPLAIN_NEEDS_ONE_STATEMENT,
  EXPORT_NEEDS_ONE_STATEMENT,
  EXPORT_WOULD_WRITE_AGAIN,
  ONLY_READS_HERE,
  PARAMS_NEED_ONE_STATEMENT,
} from '../statement-refusals'
import { assertTableIsFree } from './assert-table-is-free'
import { MysqlConnection } from './connection'
import { savingEdits } from './edit-session'
import { withExactFloats } from './exact-floats'
import { introspectMysql } from './introspect'
import { readBounded, streamRows } from './reads'
import { withRowCount } from './row-count'
import type { MysqlSession } from './session'
import { sideReadViolation } from './side-read-violation'
import { stoppedChange } from './stopped-change'

/**
 * Only `aiQuery` passes this limit to the side session; `sidebandQuery` hands on its caller's,
 * which may be undefined.
 */
const AI_TIMEOUT_MS = 30_000
const SIDE_READ_ROWS = 500_000

/**
 * Work on the user's own session takes its turn through `usePrimary`, or `takePrimary` for an
 * export, and side reads go through `withAux`. `#query`, `#explain`, `#rollback` and
 * `#commitEdits` expect the turn to be held already, while `#control` and `#readAside` take theirs
 * themselves. The cancelling methods take none.
 */
export class MysqlDriver implements SqlEngineDriver {
  readonly #connection = new MysqlConnection()

  /** See `MysqlConnection`. */
  set onIdleEnd(listener: (inTransaction: boolean) => void) {
    this.#connection.onIdleEnd = listener
  }

  setNoticeListener(listener: (notice: PgNotice) => void): void {
    this.#connection.onNotice = listener
  }

  connect(
    config: ConnectionConfig,
    statementTimeoutMs?: number,
    signal?: AbortSignal,
    tried?: EngineDriver,
  ): Promise<string> {
    // A driver of another engine has no `#connection` to hand over, so then `opened` stays
    // undefined.
    const opened = tried instanceof MysqlDriver ? tried.#connection : undefined
    return this.#connection.connect(config, statementTimeoutMs, signal, opened)
  }

  disconnect(): Promise<void> {
    return this.#connection.disconnect()
  }

  get usesTls(): boolean | undefined {
    return this.#connection.usesTls
  }

  get backslashEscapes(): boolean | undefined {
    return this.#connection.backslashEscapes
  }

  getTxnState(): TxnState {
    return this.#connection.txnState
  }

  setConnectionGen(generation: number): void {
    this.#connection.generation = generation
  }

  lostDuringTransaction(): boolean {
    return this.#connection.lostInTxn
  }

  async setStatementTimeout(timeoutMs: number): Promise<void> {
    this.#connection.setStatementTimeout(timeoutMs)
  }

  query(...question: Parameters<SqlEngineDriver['query']>): Promise<QueryResult> {
    return this.#connection.usePrimary(async () => {
      const [sql, , { isUnlimited } = {}] = question
      // Checked within the same turn as the statement itself. If the check throws, `#query` is not
      // reached and nothing of the user's SQL has been sent.
      if (isUnlimited) {
        const primary = await this.#connection.checkOutPrimary({ isUnlimited })
        await beforeSending(() => assertTableIsFree(primary, sql))
      }
      return this.#query(...question)
    })
  }

  /**
   * Runs the statements one after another and stops at the first that fails. Notices are gathered
   * from each statement, rows are kept from the last one only.
   */
  async #query(
    sql: string,
    params: unknown[] = [],
    { maxRows, maxBytes, autoBegin, internal, isUnlimited, isWhole, onRows }: QueryOptions = {},
  ): Promise<QueryResult> {
    const connection = this.#connection
    // Started before the checkout, so `durationMs` also covers the checkout, the guards and the
    // reading of warnings.
    const startedAt = performance.now()
    const primary = await connection.checkOutPrimary({ isUnlimited })
    const statements = isWhole ? [sql] : splitSqlStatements(sql, 'mysql')
    const isScript = statements.length > 1
    // One list of values cannot be divided among several statements. The refusal comes before the
    // first of them is sent.
    if (isScript && params.length > 0) throw new Error(PARAMS_NEED_ONE_STATEMENT)

    let result: BoundedResult = nothing
    const notices: PgNotice[] = []
    for (const [index, statement] of statements.entries()) {
      // Asked just before each statement, not for the script as a whole: when the third is
      // refused, the first two have already run.
      await connection.guardReadOnly(primary, statement)
      // Only the first statement can open the transaction. In `COMMIT; INSERT ...` the INSERT has
      // index 1, so it gets none. The flag belongs to one round of the loop: if the second
      // statement of a script fails, `begins` is false there and the transaction opened before the
      // first stays open.
      const begins =
        autoBegin &&
        index === 0 &&
        primary.txnState === 'none' &&
        !isTxnExemptSql(statement, 'mysql')
      if (begins) await beforeSending(() => primary.run('START TRANSACTION'))
      try {
        // Only the last result is shown.
        const isLast = index === statements.length - 1
        // May itself send a SET to the session, so it has to come before the user's statement.
        // This `sql` hides the parameter of the same name; errors and notes below use `statement`,
        // the text as the user wrote it.
        const { sql, withNames } = await withRowCount(primary, statement)
        // Within a script the params are undefined, which leaves `$1` and the like untouched. A
        // single statement passes at least an empty list, and so goes through the translation of
        // placeholders.
        const read = await readBounded(connection, primary, sql, isScript ? undefined : params, {
          maxRows,
          maxBytes,
          onRows: isLast ? onRows : undefined,
        })
        result = { ...read, columns: withNames(read.columns) }
        // Has to precede `readWarnings`, whose SHOW WARNINGS replaces the session's row count. Say
        // an UPDATE counts 3 rows and leaves a warning: 3 is noted here, SHOW WARNINGS runs, and a
        // later `SELECT ROW_COUNT()` still gets 3 through the variable.
        if (!internal) primary.noteUsersStatement({ hasFailed: false })
        primary.notePrepared(statement)
        notices.push(...(await readWarnings(primary)))
      } catch (error) {
        if (!internal) primary.noteUsersStatement({ hasFailed: true })
        // The warnings are fetched first, as the argument of `stoppedChange`, and before the
        // ROLLBACK below: the server keeps them only until the next statement. Internal callers
        // get the bare error.
        const told = internal
          ? error
          : await stoppedChange(primary, statement, await withWarnings(primary, error))
        // The user is never told of this transaction, which would keep the locks of the statement.
        if (begins) await primary.run('ROLLBACK').catch(() => {})
        throw told
      }
    }
    // Optional fields appear only when they say something: `notices` if there are some,
    // `backslashEscapes` only when false.
    return {
      ...result,
      ...(notices.length > 0 && { notices }),
      ...(!primary.backslashEscapes && { backslashEscapes: false }),
      ...(primary.usedDatabase !== undefined && { usedDatabase: primary.usedDatabase }),
      durationMs: performance.now() - startedAt,
      txnState: primary.txnState,
    }
  }

  async sidebandQuery(
    sql: string,
    params?: unknown[],
    { timeoutMs }: { timeoutMs?: number | undefined } = {},
  ): Promise<QueryResult> {
    const statement = onlyStatement(sql, 'mysql', 'rejected: one statement at a time')
    const limits = { maxRows: SIDE_READ_ROWS, rowCeiling: SIDE_READ_ROWS }
    return this.#readAside(statement, params, limits, timeoutMs)
  }

  /**
   * The caller's signal travels down to `untilStopped`, together with the way to cancel the side
   * session.
   */
  async aiQuery(sql: string, params?: unknown[], options?: AiReadOptions): Promise<QueryResult> {
    const statement = onlyStatement(sql, 'mysql', AI_NEEDS_ONE_STATEMENT)
    const limits = aiReadOpts(options)
    const read = await this.#readAside(statement, params, limits, AI_TIMEOUT_MS, options?.signal)
    return withSourceNames(sql, read, 'mysql')
  }

  explain(...question: Parameters<SqlEngineDriver['explain']>): Promise<QueryResult> {
    return this.#connection.usePrimary(() => this.#explain(...question))
  }

  /**
   * `_analyze` has no effect here: the plan is asked for with `false`. The guard looks at the
   * user's statement, not at the EXPLAIN around it.
   */
  async #explain(sql: string, _analyze: boolean, params: unknown[] = []): Promise<QueryResult> {
    const statement = onlyStatement(sql, 'mysql', EXPLAIN_NEEDS_ONE_STATEMENT)
    const startedAt = performance.now()
    const primary = await this.#connection.checkOutPrimary()
    await this.#connection.guardReadOnly(primary, statement)
    // MySQL 9 has a second format of plans. Who does not know the setting has only the first.
    await primary.run('SET SESSION explain_json_format_version = 1').catch(() => {})
    const { rows } = await primary.run(MYSQL.explain(statement, false), params)
    return {
      columns: [{ name: 'EXPLAIN', dataTypeID: 0, dataTypeName: 'json' }],
      rows: [[JSON.stringify(mysqlPlanToJson(rows[0]?.[0] ?? ''))]],
      rowCount: 1,
      durationMs: performance.now() - startedAt,
      txnState: primary.txnState,
    }
  }

  /**
   * A generator runs nothing until its first batch is asked for, so even the refusal of a second
   * statement only shows then.
   */
  async *streamQueryForExport(
    sql: string,
    params: unknown[] = [],
    _csv?: CsvExportOptions,
    isOfTable?: boolean,
  ): AsyncGenerator<ExportBatch> {
    const statement = onlyStatement(sql, 'mysql', EXPORT_NEEDS_ONE_STATEMENT)
    // `usePrimary` would end the turn with its callback. This one must last across the yields, for
    // as long as the consumer keeps pulling.
    const endTurn = await this.#connection.takePrimary()
    try {
      const primary = await this.#connection.checkOutPrimary({ isUnlimited: true })
      await this.#connection.guardReadOnly(primary, statement)
      // An export runs the statement itself, so a function in it that writes would do so once
      // more. This must be known before the stream opens; for a whole table it is not asked.
      if (!isOfTable && (await this.#connection.mayWriteByFunction(primary, statement))) {
        throw new Error(EXPORT_WOULD_WRITE_AGAIN)
      }
      const stream = (sql: string) => streamRows(this.#connection, primary, sql, params)
      yield* isOfTable ? withExactFloats(primary, statement, stream) : stream(statement)
    } finally {
      // Also reached when the consumer stops early. `yield*` passes that on first, so `streamRows`
      // gives up its remaining rows before the next user of the session gets its turn.
      endTurn()
    }
  }

  cancelQuery(): Promise<boolean> {
    // Takes no turn: the query to be cancelled is holding it.
    return this.#connection.cancel('primary')
  }

  cancelAux(): Promise<boolean> {
    return this.#connection.cancel('aux')
  }

  /**
   * Sent whatever the state is. MySQL commits a transaction that is still open when START
   * TRANSACTION arrives.
   */
  beginTransaction(): Promise<TxnState> {
    return this.#control('START TRANSACTION')
  }

  commitTransaction(): Promise<TxnState> {
    return this.#control('COMMIT')
  }

  rollbackTransaction(): Promise<TxnState> {
    return this.#connection.usePrimary(() => this.#rollback())
  }

  async #rollback(): Promise<TxnState> {
    const primary = await this.#connection.checkOutPrimary()
    await primary.run('ROLLBACK')
    // Read right after the ROLLBACK, before further statements go out to fetch the warnings.
    const { txnState } = primary
    const warnings = await readWarnings(primary)
    // The transaction is over even when this throws; the error only tells that some changes
    // remain.
    if (warnings.some(({ code }) => code === CHANGES_STAY)) throw new Error(NOT_ALL_UNDONE)
    return txnState
  }

  commitEditBatch(generation: number, updates: GridEdit[]): Promise<EditBatchOutcome> {
    return this.#connection.usePrimary(() => this.#commitEdits(generation, updates))
  }

  async #commitEdits(generation: number, updates: GridEdit[]): Promise<EditBatchOutcome> {
    const connection = this.#connection
    await connection.assertGeneration(generation)
    const primary = await connection.checkOutPrimary()
    // Asked once for the whole batch, with START TRANSACTION as the statement, rather than for
    // each edit.
    await connection.guardReadOnly(primary, 'START TRANSACTION')
    // The state before the edits, so that `runEditBatch` knows whether a transaction was already
    // open. The state returned below is read afresh.
    const { txnState } = primary
    const outcome = await savingEdits(primary, updates, (edits) =>
      runEditBatch(edits, txnState, updates),
    )
    // A `state` within the outcome would win, as it is spread last.
    return { state: primary.txnState, ...outcome }
  }

  introspect(opts?: IntrospectOpts): Promise<SchemaInfo> {
    return this.#connection.withAux((aux) => introspectMysql(aux, opts))
  }

  #control(sql: string): Promise<TxnState> {
    return this.#connection.usePrimary(async () => {
      const primary = await this.#connection.checkOutPrimary()
      await primary.run(sql)
      return primary.txnState
    })
  }

  #readAside(
    sql: string,
    params: unknown[] = [],
    limits: ReadOptions,
    timeoutMs?: number,
    signal?: AbortSignal,
  ): Promise<QueryResult> {
    const startedAt = performance.now()
    // Checked before a session is asked for, so a refused statement costs no round trip.
    const violation = sideReadViolation(sql)
    if (violation !== null) throw new Error(`${ONLY_READS_HERE} (${violation})`)
    return this.#connection.withAux(async (aux) => {
      // On the user's session, a START would end their LOCK TABLES.
      const isUsers = this.#connection.isPrimary(aux)
      await aux.run(isUsers ? 'SET TRANSACTION READ ONLY' : 'START TRANSACTION READ ONLY')
      // The statement above stays outside the `try` on purpose of order: MySQL refuses SET
      // TRANSACTION while a transaction is open, and the ROLLBACK below must not then undo the
      // user's work.
      try {
        const result = await untilStopped(
          signal,
          () => this.cancelAux(),
          () => readBounded(this.#connection, aux, sql, params, limits),
        )
        return { ...result, durationMs: performance.now() - startedAt }
      } finally {
        // Ends the read-only transaction after success and failure alike. Its own failure is
        // dropped, so the result or the error of the read still reaches the caller.
        await aux.run('ROLLBACK').catch(() => {})
      }
    }, timeoutMs)
  }
}

const MAX_WARNINGS = 1_000 // of one statement; by itself, the server keeps 64
const CHANGES_STAY = '1196' // others only say that a temporary table stays
const NOT_ALL_UNDONE =
  'Some of its tables cannot undo a change, so what was written to them is saved. The rest is undone.'

/**
 * Reads the server's warnings, such as those about values that were cut, or tables that a ROLLBACK cannot
 * undo. The statement has ended by now, whatever becomes of this question.
 */
async function readWarnings(
  session: MysqlSession,
  { warnings }: Pick<MysqlSession, 'warnings'> = session,
): Promise<PgNotice[]> {
  // The count was taken on entry, so it survives the SHOW WARNINGS below, which sets
  // `session.warnings` anew. Zero saves the round trip.
  if (warnings === 0) return []
  // A failed question counts as an empty answer, since warnings are an extra and must not turn a
  // finished statement into a failed one.
  const ask = (sql: string) => session.run(sql).catch(() => ({ rows: [] }))
  const { rows } = await ask(`SHOW WARNINGS LIMIT ${MAX_WARNINGS}`)
  const notices: PgNotice[] = rows.map(([level, code, message]) => ({
    severity: String(level).toUpperCase(),
    code: String(code),
    message: String(message),
  }))
  // With 1,500 warnings and 1,000 rows returned, the notice speaks of 500 more. If the count
  // cannot be read, the number from the statement's answer is used. Without rows there is no such
  // notice.
  if (rows.length > 0 && warnings > rows.length) {
    const [[count] = []] = (await ask('SHOW COUNT(*) WARNINGS')).rows // the answer itself counts to 65,535
    const left = Number(count ?? warnings) - rows.length
    const message = `${left.toLocaleString('en-US')} more warnings were not shown.`
    notices.push({ severity: 'NOTICE', message })
  }
  return notices
}

/**
 * Adds to an error what the server says beside it, such as why it refused a foreign key, or the line of the
 * procedure that failed.
 */
async function withWarnings(session: MysqlSession, error: unknown): Promise<unknown> {
  const info = errorInfoOf(error)
  // Without an answer from the server, as after a lost connection, there are no warnings to ask
  // for.
  if (!isServerAnswer(info)) return error
  const isError = ({ code, message }: PgNotice) =>
    code === String(info?.errno) && message === errorText(error)
  const warnings = await readWarnings(session, { warnings: 1 }) // at least: the error is one of them
  // Code and message must both match, so a second entry with the same code but other words is
  // kept.
  const others = warnings.filter((warning) => !isError(warning))
  const hint = HINTS[info?.errno ?? 0]
  return withNotices(error, hint ? [...others, { severity: 'HINT', message: hint }] : others)
}

/** What the server leaves unsaid, by the number of its error. */
const HINTS: Readonly<Record<number, string>> = {
  1046: 'Write the database before the table, as in shop.orders, or run USE shop first.',
  // The same words, "try restarting transaction", also stand in error 1205, which keeps the transaction.
  1213: 'The whole transaction was rolled back, with what was changed in it before.',
}

/**
 * What `#query` returns when the text holds no statement at all, since its loop then never runs.
 */
const nothing: BoundedResult = {
  columns: [],
  rows: [],
  rowCount: 0,
  command: '',
  truncated: false,
}
