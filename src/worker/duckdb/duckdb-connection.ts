// One connection to a DuckDB session. Its callers take turns, and each can be stopped at once: DuckDB works
// on threads of its own.

import type { DuckDBConnection, DuckDBPreparedStatement, DuckDBResult } from '@duckdb/node-api'
import type { ColumnMeta, QueryResult, Row } from '../../shared/results/query-result'
import { leadingKeyword, sqlSkeleton } from '../../shared/sql/sql-skeleton'
import { splitSqlStatements } from '../../shared/sql/split-statements'
import type { ExportBatch } from '../driver'
import { keepRows, type ReadOptions } from '../keep-rows'
import { untilStopped } from '../side-reads'
import {
  CANCELLED_BY_USER,
  EXPORT_NEEDS_ROWS,
  ONLY_READS_HERE,
  PARAMS_NEED_ONE_STATEMENT,
  STOPPED_BY_TIMEOUT,
} from '../statement-refusals'
import { bindParameter, duckdbConverter } from './cells'
import { duckdbError, friendlyError, missingFileError } from './duckdb-error'
import type { Duckdb } from './duckdb-library'
import { heldStatement } from './held-statement'
import { markPivoted } from './pivoted-columns'
import {
  looksLikeCopy,
  namesOutsideFunction,
  planReachesOutside,
  REACHES_OUTSIDE,
} from './reaches-outside'
import { duckdbTypeName } from './type-name'

const INTERRUPT_AGAIN_MS = 100
const CLOSED = 'the connection was closed'

const SESSION_IS_READ_ONLY = 'cannot execute this statement in a read-only session'

const forbiddenTypes = new Set([
  'COPY',
  'EXPORT',
  'SET',
  'LOAD',
  'EXTENSION',
  'ATTACH',
  'DETACH',
  'COPY_DATABASE',
  'UPDATE_EXTENSIONS',
])
/** What a SET may change: nothing outside the session. The engine itself refuses all other settings once more. */
const SESSION_SETTING =
  /^(?:re)?set (?:(?:session|local|global) )?(?:timezone|time zone|variable)\b/
const readTypes = new Set(['SELECT', 'EXPLAIN', 'TRANSACTION'])
// What a PREPARE holds is planned when it is executed.
const withoutPlan = new Set(['TRANSACTION', 'DROP', 'ALTER', 'VACUUM', 'PREPARE'])

export interface ScriptOptions extends ReadOptions {
  readonly timeoutMs?: number | undefined // 0 for none
  readonly readsOnly?: boolean | undefined
  readonly signal?: AbortSignal | undefined // stops this script, and none that has its turn before
  readonly plansOnly?: boolean | undefined // plans a write too, and so needs a transaction that could
}

export class DuckdbConnection {
  /** Told of each setting of the session, which its other connections have to follow. */
  onSetting: ((sql: string, params: readonly unknown[]) => void) | undefined
  #toJson: ReturnType<typeof duckdbConverter>
  #lastTurn: Promise<unknown> = Promise.resolve()
  #running: { stopReason?: string } | undefined
  #isClosed = false

  constructor(
    private readonly duckdb: Duckdb,
    private readonly connection: DuckDBConnection,
    private readonly readOnly: boolean,
    timeZone: string,
    private readonly files: readonly string[],
  ) {
    this.#toJson = duckdbConverter(duckdb, timeZone)
  }

  get isBusy(): boolean {
    return this.#running !== undefined
  }

  /** Runs a script and returns the result of its last statement. */
  async run(
    sql: string,
    params: readonly unknown[] = [],
    options: ScriptOptions = {},
  ): Promise<QueryResult> {
    const startedAt = performance.now()
    const statements = splitSqlStatements(sql, 'duckdb')
    if (statements.length > 1 && params.length > 0) throw new Error(PARAMS_NEED_ONE_STATEMENT)
    const runAll = async () => {
      let last: Omit<QueryResult, 'durationMs'> = {
        columns: [],
        rows: [],
        rowCount: 0,
        command: '',
      }
      if (options.readsOnly) {
        await this.connection.run(`BEGIN TRANSACTION${options.plansOnly ? '' : ' READ ONLY'}`)
      }
      try {
        for (const statement of statements) last = await this.#runOne(statement, params, options)
      } finally {
        if (options.readsOnly) await this.connection.run('ROLLBACK').catch(() => {})
      }
      return last
    }
    const result = await this.#inTurn(options.timeoutMs, () =>
      untilStopped(options.signal, async () => this.stop(CANCELLED_BY_USER), runAll),
    )
    return { ...result, durationMs: performance.now() - startedAt }
  }

  /**
   * Yields all rows of one statement. The first batch comes even without rows, since it holds the columns.
   */
  async *stream(sql: string, params: readonly unknown[]): AsyncGenerator<ExportBatch> {
    const leave = await this.#takeTurn()
    try {
      const { statement } = await this.#prepare(sql, params, true)
      try {
        // A COMMIT or ROLLBACK would act on the user's transaction before it turns out to return no rows.
        if (this.#typeOf(statement) === 'TRANSACTION') throw new Error(EXPORT_NEEDS_ROWS)
        let columns: ColumnMeta[] | undefined
        for await (const batch of this.#read(await statement.stream())) {
          if (batch.columns.length === 0) throw new Error(EXPORT_NEEDS_ROWS)
          if (!columns || batch.rows.length > 0) yield batch
          columns = batch.columns
        }
      } finally {
        statement.destroySync()
      }
    } catch (error) {
      throw this.#failure(error)
    } finally {
      leave()
    }
  }

  /** For our own statements: reads all rows. */
  async rows(sql: string): Promise<Row[]> {
    return this.#inTurn(0, async () => (await this.connection.runAndReadAll(sql)).getRowsJson())
  }

  /** False when nothing runs. */
  stop(reason: string): boolean {
    const running = this.#running
    if (!running) return false
    running.stopReason ??= reason
    // Between two steps of a script there is nothing to interrupt, so this repeats until the script has
    // ended.
    const interrupt = () => {
      if (this.#running !== running) return clearInterval(timer)
      this.connection.interrupt()
    }
    const timer = setInterval(interrupt, INTERRUPT_AGAIN_MS)
    interrupt()
    return true
  }

  /** Stops what runs: DuckDB must not lose a connection that still works. */
  async close(): Promise<void> {
    this.#isClosed = true
    this.stop(CLOSED)
    await this.#lastTurn
    this.connection.closeSync()
  }

  async #inTurn<Outcome>(
    timeoutMs: number | undefined,
    work: () => Promise<Outcome>,
  ): Promise<Outcome> {
    const leave = await this.#takeTurn()
    const timer = timeoutMs ? setTimeout(() => this.stop(STOPPED_BY_TIMEOUT), timeoutMs) : undefined
    try {
      return await work()
    } catch (error) {
      throw this.#failure(error)
    } finally {
      clearTimeout(timer)
      leave()
    }
  }

  async #takeTurn(): Promise<() => void> {
    const before = this.#lastTurn
    let finish = () => {}
    this.#lastTurn = new Promise<void>((resolve) => (finish = resolve))
    await before
    const leave = () => {
      this.#running = undefined
      finish()
    }
    if (!this.#isClosed) {
      this.#running = {}
      return leave
    }
    leave()
    throw new Error(CLOSED)
  }

  #failure(error: unknown): Error {
    const reason = this.#running?.stopReason ?? missingFileError(error, this.files)
    return duckdbError(reason ?? friendlyError(error), error)
  }

  #assertMayGoOn(): void {
    const reason = this.#running?.stopReason
    if (reason !== undefined) throw new Error(reason)
  }

  async #runOne(
    sql: string,
    params: readonly unknown[],
    options: ScriptOptions,
  ): Promise<Omit<QueryResult, 'durationMs'>> {
    const command = leadingKeyword(sql, 'duckdb').toUpperCase()
    const { statement, onlyReads, isSetting } = await this.#prepare(
      sql,
      params,
      options.readsOnly === true,
    )
    try {
      this.#assertMayGoOn()
      const result = await statement.stream()
      const { kept, keep } = keepRows(options)
      let columns: ColumnMeta[] = []
      for await (const batch of this.#read(result)) {
        columns = batch.columns
        if (!kept.truncated) keep(batch.rows)
        if (kept.truncated && onlyReads) break // a write with RETURNING has to come to its end
        options.onRows?.(kept.rows)
      }
      if (isSetting) {
        const zone = await this.connection.runAndReadAll(`SELECT current_setting('TimeZone')`)
        this.#toJson = duckdbConverter(this.duckdb, String(zone.getRowsJson()[0]![0]))
        this.onSetting?.(sql, params)
      }
      const { rows, truncated } = kept
      columns = await markPivoted(sql, columns, () => this.#columnNames())
      if (columns.length > 0) {
        return { columns, rows, rowCount: rows.length, command: command || 'SELECT', truncated }
      }
      return { columns, rows, rowCount: result.rowsChanged, command, truncated }
    } finally {
      statement.destroySync()
    }
  }

  async #columnNames(): Promise<string[]> {
    const names = 'SELECT DISTINCT column_name FROM duckdb_columns()'
    return (await this.connection.runAndReadAll(names)).getRowsJson().map(([name]) => String(name))
  }

  async #prepare(
    sql: string,
    params: readonly unknown[],
    readsOnly: boolean,
  ): Promise<{ statement: DuckDBPreparedStatement; onlyReads: boolean; isSetting: boolean }> {
    const statement = await this.#prepareInside(sql)
    try {
      const onlyReads = this.#isRead(statement, sql)
      const isSetting =
        this.#typeOf(statement) === 'SET' && SESSION_SETTING.test(sqlSkeleton(sql, 'duckdb'))
      if (!isSetting) await this.#assertTypeStaysInside(statement, sql)
      if (readsOnly && !onlyReads) throw new Error(ONLY_READS_HERE)
      if (this.readOnly && !onlyReads && !isSetting) throw new Error(SESSION_IS_READ_ONLY)
      const bind = (target: DuckDBPreparedStatement) => {
        for (const [index, value] of params.slice(0, target.parameterCount).entries()) {
          bindParameter(target, index + 1, value)
        }
      }
      const type = this.#typeOf(statement)
      const planned = type === 'EXPLAIN' ? heldStatement(sql)! : sql
      if (!withoutPlan.has(type) && (await planReachesOutside(this.connection, planned, bind))) {
        throw new Error(REACHES_OUTSIDE)
      }
      bind(statement)
      return { statement, onlyReads, isSetting }
    } catch (error) {
      statement.destroySync()
      throw error
    }
  }

  async #prepareInside(sql: string): Promise<DuckDBPreparedStatement> {
    if (namesOutsideFunction(sql)) throw new Error(REACHES_OUTSIDE)
    try {
      return await this.connection.prepare(sql)
    } catch (error) {
      throw looksLikeCopy(sql) ? new Error(REACHES_OUTSIDE, { cause: error }) : error
    }
  }

  /**
   * Refuses types of statements that reach files or settings, also inside an EXPLAIN or PREPARE: EXPLAIN
   * ANALYZE COPY writes the file.
   */
  async #assertTypeStaysInside(statement: DuckDBPreparedStatement, sql: string): Promise<void> {
    const type = this.#typeOf(statement)
    if (forbiddenTypes.has(type)) throw new Error(REACHES_OUTSIDE)
    if (type !== 'EXPLAIN' && type !== 'PREPARE') return
    const held = heldStatement(sql)
    if (held === undefined) throw new Error(REACHES_OUTSIDE)
    const inner = await this.#prepareInside(held)
    try {
      await this.#assertTypeStaysInside(inner, held)
    } finally {
      inner.destroySync()
    }
  }

  #isRead(statement: DuckDBPreparedStatement, sql: string): boolean {
    const type = this.#typeOf(statement)
    // A PIVOT looks up its columns first, and so counts as several statements.
    const isPivot =
      type === 'MULTI' &&
      !/\b(insert|update|delete|merge|create|copy)\b/.test(sqlSkeleton(sql, 'duckdb'))
    return readTypes.has(type) || isPivot
  }

  #typeOf({ statementType }: DuckDBPreparedStatement): string {
    return this.duckdb.StatementType[statementType]
  }

  /** Yields the rows in batches; a statement that returns none yields one batch without columns. */
  async *#read(result: DuckDBResult): AsyncGenerator<ExportBatch> {
    try {
      if (result.returnType !== this.duckdb.ResultReturnType.QUERY_RESULT) {
        yield { columns: [], rows: [] }
        return
      }
      const types = result.columnTypes()
      const columns = result.columnNames().map((name, index) => ({
        name,
        dataTypeID: 0,
        // To the client, JSON is another name for a text.
        dataTypeName:
          types[index]?.alias === 'JSON' ? 'json' : duckdbTypeName(String(types[index])),
      }))
      yield { columns, rows: [] }
      for await (const rows of result.yieldConvertedRows(this.#toJson)) {
        this.#assertMayGoOn()
        yield { columns, rows }
      }
    } finally {
      result.closeSync()
    }
  }
}
