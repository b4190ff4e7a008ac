// What Ketrel does on ClickHouse, which has no transactions. Only the user's own statements may write.

import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { CLICKHOUSE } from '../../shared/engines/sql-dialect'
import { translatePlaceholders } from '../../shared/engines/translate-placeholders'
import type { TxnState } from '../../shared/history/txn-state'
import { withSourceNames } from '../../shared/masking/source-names-in-sql'
import type { PgNotice, QueryResult } from '../../shared/results/query-result'
import type { IntrospectOpts, SchemaInfo } from '../../shared/schema/schema-info'
import { isClickhouseKill, returnsClickhouseRows } from '../../shared/sql/clickhouse-reads'
import { splitSqlStatementRanges } from '../../shared/sql/split-statements'
import { sqlReading } from '../../shared/sql/sql-reading'
import { leadingKeyword, sqlSkeleton } from '../../shared/sql/sql-skeleton'
import { aiReadOpts } from '../ai-read-limits'
import type {
  AiReadOptions,
  EditBatchOutcome,
  ExportBatch,
  QueryOptions,
  SqlEngineDriver,
} from '../driver'
import { keepRows, type ReadOptions } from '../keep-rows'
import { onlyStatement } from '../only-statement'
import { clickhousePlanToJson } from '../plans/clickhouse-plan'
import { untilStopped } from '../side-reads'
import {
  AI_NEEDS_ONE_STATEMENT,
  EXPLAIN_NEEDS_ONE_STATEMENT,
  EXPORT_NEEDS_ONE_STATEMENT,
  EXPORT_NEEDS_ROWS,
  PARAMS_NEED_ONE_STATEMENT,
} from '../statement-refusals'
import { ClickhouseConnection, type Batch, type RunOptions } from './connection'
import { insertDataRefusal } from './insert-data-refusal'
import { introspectClickhouse } from './introspect'
import { sessionStatementRefusal } from './session-statement-refusal'

/**
 * The duration is left out because #execute times the whole script, not each statement.
 */
type Result = Omit<QueryResult, 'durationMs'>

/**
 * Matches lower case and single spaces, so it is tested on the SQL skeleton and not on the raw
 * text. An EXPLAIN is passed over because its rows are plan lines, which have no totals to miss.
 */
const HAS_TOTALS = /^(?!explain\b).* with totals\b/s

/** The server sends totals only in formats that mark them off from the rows, which ours does not. */
const NOTHING_STOPPED = {
  message: 'Nothing was stopped: no running query or mutation matches.',
}
const TOTALS_LEFT_OUT: PgNotice = {
  message: 'The totals of WITH TOTALS are not among the rows.',
  hint: 'Write WITH ROLLUP instead, or add FORMAT PrettyCompact.',
}

/**
 * The user's statements, plans and exports run in the primary lane, sideband and AI reads in the
 * aux lane, so cancelling one lane leaves the other running. Introspection names no lane, so
 * neither cancel reaches it.
 */
export class ClickhouseDriver implements SqlEngineDriver {
  readonly #connection = new ClickhouseConnection()

  async connect(
    config: ConnectionConfig,
    statementTimeoutMs = 0,
    signal?: AbortSignal,
  ): Promise<string> {
    // Connecting does not reset this limit, and its own first read passes a timeout of 0 instead
    // of using it.
    await this.setStatementTimeout(statementTimeoutMs)
    return `ClickHouse ${await this.#connection.connect(config, signal)}`
  }

  disconnect(): Promise<void> {
    return this.#connection.disconnect()
  }

  getTxnState(): TxnState {
    return 'none'
  }

  setConnectionGen(): void {}

  lostDuringTransaction(): boolean {
    return false
  }

  async setStatementTimeout(timeoutMs: number): Promise<void> {
    // A negative value counts as 0. The connection reads the field when a statement starts, so a
    // change leaves running statements as they are.
    this.#connection.statementTimeoutMs = Math.max(0, timeoutMs)
  }

  async query(
    sql: string,
    params?: unknown[],
    { maxRows, maxBytes, onRows }: QueryOptions = {},
  ): Promise<QueryResult> {
    const limits = { maxRows, maxBytes, onRows }
    // With 'user' access, writes are checked for only on a read-only connection; the other access
    // levels refuse them on every connection.
    const result = await this.#execute(sql, params, { access: 'user', lane: 'primary', ...limits })
    return { ...result, txnState: 'none' }
  }

  async sidebandQuery(
    sql: string,
    params?: unknown[],
    { timeoutMs }: { timeoutMs?: number | undefined } = {},
  ): Promise<QueryResult> {
    // An undefined timeoutMs falls back to the connection's statement timeout.
    return this.#execute(sql, params, { access: 'readOnly', lane: 'aux', timeoutMs })
  }

  async aiQuery(sql: string, params?: unknown[], options?: AiReadOptions): Promise<QueryResult> {
    const statement = onlyStatement(sql, 'clickhouse', AI_NEEDS_ONE_STATEMENT)
    const limits = aiReadOpts(options)
    const access = {
      ...({ access: 'readOnly', lane: 'aux' } as const),
      ownFormat: options?.reader === undefined, // its lines would hide which column a value is of
    }
    // Wrapped in a function so that untilStopped gets the read together with the cancel that ends
    // it.
    const read = () => this.#execute(statement, params, { ...access, ...limits })
    const result = await untilStopped(options?.signal, () => this.cancelAux(), read)
    return withSourceNames(sql, result, 'clickhouse')
  }

  /**
   * The analyze flag changes nothing here: the statement is planned, not run.
   */
  async explain(sql: string, _analyze: boolean, params?: unknown[]): Promise<QueryResult> {
    const statement = onlyStatement(sql, 'clickhouse', EXPLAIN_NEEDS_ONE_STATEMENT)
    const options = { access: 'userReads', lane: 'primary' } as const
    const { rows, durationMs } = await this.#execute(
      `${this.#connection.explain} ${statement}`,
      params,
      options,
    )
    // Each row holds one line of the plan in its first column. The indentation of the lines
    // matters, which is why the connection picks the EXPLAIN options.
    const plan = clickhousePlanToJson(rows.map(([line]) => String(line ?? '')))
    return {
      columns: [{ name: 'QUERY PLAN', dataTypeID: 0, dataTypeName: 'json' }],
      rows: [[JSON.stringify(plan)]],
      rowCount: 1,
      durationMs,
      txnState: 'none',
    }
  }

  /**
   * As a generator it does nothing until the first batch is asked for, so its refusals also
   * surface there and not at the call.
   */
  async *streamQueryForExport(sql: string, params?: unknown[]): AsyncGenerator<ExportBatch> {
    const statement = onlyStatement(sql, 'clickhouse', EXPORT_NEEDS_ONE_STATEMENT)
    if (!returnsClickhouseRows(statement)) throw new Error(EXPORT_NEEDS_ROWS)
    // Exports replace the statement timeout with 0 and skip #execute, so no row or byte limit cuts
    // them short.
    const options = {
      access: 'userReads',
      lane: 'primary',
      timeoutMs: 0,
      bytesApart: true,
    } as const
    // A consumer that stops early also ends the inner generator, which destroys the response
    // stream and frees the lane.
    yield* this.#connection.run(inline(statement, params), options)
  }

  /**
   * False means that nothing was running. True means that the request was aborted, even if the
   * server did not take the order to stop.
   */
  cancelQuery(): Promise<boolean> {
    return this.#connection.cancel('primary')
  }

  cancelAux(): Promise<boolean> {
    return this.#connection.cancel('aux')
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
    throw new Error(
      'ClickHouse rows cannot be edited in the grid: mutations are asynchronous. Write an ALTER TABLE … ' +
        'UPDATE in the editor instead.',
    )
  }

  introspect(opts?: IntrospectOpts): Promise<SchemaInfo> {
    return introspectClickhouse(
      (sql, params) => this.#connection.readAll(inline(sql, params)),
      opts,
    )
  }

  /** Runs the statements one after another and returns the last one's result. */
  async #execute(
    sql: string,
    params: unknown[] = [],
    { onRows, ...options }: ReadOptions & RunOptions,
  ): Promise<QueryResult> {
    const startedAt = performance.now()
    const statements = splitSqlStatementRanges(sql, 'clickhouse')
    const isScript = statements.length > 1
    if (isScript && params.length > 0) throw new Error(PARAMS_NEED_ONE_STATEMENT)
    // All statements are checked before the first one runs. With no transaction to roll back, a
    // refusal at the third would otherwise leave the first two done.
    for (const { text, dataStart } of statements) {
      const refusal = sessionStatementRefusal(text) ?? insertDataRefusal(text, dataStart)
      if (refusal !== undefined) throw new Error(refusal)
    }
    // This is what comes back when the text holds no statement at all.
    let result: Result = { columns: [], rows: [], rowCount: 0, command: '' }
    // A failure ends the loop: later statements do not run, and what earlier ones wrote stays.
    for (const [index, { text, dataStart }] of statements.entries()) {
      // Only the last statement reports rows as they arrive, since only its result is returned.
      // Earlier ones are still read, each under the same limits.
      const isLast = index === statements.length - 1
      const isFinal = isScript || dataStart !== undefined // a $1 among the rows is a price
      result = await this.#readBounded(isFinal ? text : inline(text, params), {
        ...options,
        onRows: isLast ? onRows : undefined,
      })
    }
    return { ...result, durationMs: performance.now() - startedAt }
  }

  async #readBounded(sql: string, options: ReadOptions & RunOptions): Promise<Result> {
    const { kept, keep } = keepRows(options)
    let last: Batch | undefined
    for await (const batch of this.#connection.run(sql, options)) {
      // The last batch supplies the columns and the count of written rows; run yields at least one
      // batch even when there are no rows.
      last = batch
      keep(batch.rows)
      // Leaving the loop closes the generator and so ends the request. onRows is not called for
      // this batch; its kept rows arrive with the result.
      if (kept.truncated) break
      options.onRows?.(kept.rows)
    }
    const columns = last?.columns ?? []
    const isOwnFormat = columns.some(({ rowFields }) => rowFields !== undefined)
    // A statement that returns no columns, such as an INSERT from a SELECT with totals, gets no
    // notice, nor does one that names its own format.
    const leavesOutTotals =
      columns.length > 0 && !isOwnFormat && HAS_TOTALS.test(sqlSkeleton(sql, 'clickhouse'))
    // A KILL answers with a row for each thing it stops, so an empty answer means that nothing
    // matched.
    const stopsNothing = kept.rows.length === 0 && isClickhouseKill(sql)
    // For a statement without rows the count is what the server says it wrote, and a 0 stands.
    // Otherwise it is the rows kept, which is fewer than the full result when truncated.
    return {
      columns,
      rows: kept.rows,
      rowCount: last?.writtenRows ?? kept.rows.length,
      command: leadingKeyword(sql, 'clickhouse').toUpperCase() || 'SELECT',
      truncated: kept.truncated,
      ...(leavesOutTotals && { notices: [TOTALS_LEFT_OUT] }),
      ...(stopsNothing && { notices: [NOTHING_STOPPED] }),
    }
  }
}

/** The server never sees parameters, only their values. */
function inline(sql: string, params?: readonly unknown[]): string {
  // #execute splits the text before values go in, so a semicolon inside a value cannot split a
  // statement. The connection's check for writes sees the text with the values in place.
  const options = { reading: sqlReading('clickhouse'), inline: CLICKHOUSE.literal }
  return translatePlaceholders(sql, params, options).sql
}
