// Runs statements on a ClickHouse server. Each is an HTTP request of its own, so there is no session that could
// be lost; a cancel aborts the request and tells the server to stop as well.

import type { ClickHouseClient } from '@clickhouse/client'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { isRefusedLogin } from '../../shared/connections/login-refused'
import { CLICKHOUSE } from '../../shared/engines/sql-dialect'
import { beforeSending, ConnectionLostError } from '../../shared/errors/connection-lost'
import type { Row } from '../../shared/results/query-result'
import { ReadOnlyViolationError } from '../../shared/sql/assert-allowed-on-read-only'
import {
  clickhouseWriteReason,
  isClickhouseKill,
  returnsClickhouseRows,
} from '../../shared/sql/clickhouse-reads'
import type { ExportBatch } from '../driver'
import { answerInTime, NO_ANSWER } from '../patient-connect'
import { CANCELLED_BY_USER, ONLY_READS_HERE, stoppedError } from '../statement-refusals'
import {
  ACCOUNT_SETTINGS,
  readAccountSettings,
  type Access,
  type AccountSettings,
} from './account-settings'
import { createClickhouseClient } from './client'
import { friendlyError } from './errors'
import { FORMAT, readTable, readText, readToEnd } from './response'
import { stoppedStatement } from './stopped-statement'

const LEAVE_OUT_FORMAT = 'Leave out FORMAT: the rows are read column by column.'
const KILL_TIMEOUT_MS = 5_000
const KILL_COLUMNS = [{ name: 'kill_status', dataTypeID: 0, dataTypeName: 'String' }]

/** Each lane runs at most one statement at a time, so a cancel only has to name the lane. */
export type Lane = 'primary' | 'aux'

export interface RunOptions {
  readonly access: Access
  readonly lane?: Lane
  readonly timeoutMs?: number | undefined // instead of the connection's
  readonly bytesApart?: boolean // cells that are no text come as bytes
  readonly ownFormat?: boolean // false refuses a statement that names one
}

export interface Batch extends ExportBatch {
  readonly writtenRows?: number // only of a statement that returns no rows
}

interface Running {
  readonly queryId: string
  readonly abort: AbortController
  isToldToStop?: Promise<boolean> // whether the server took the request
}

interface Session {
  readonly client: ClickHouseClient
  readonly isReadOnly: boolean
  readonly settings: AccountSettings
}

export class ClickhouseConnection {
  statementTimeoutMs = 0
  #session: Session | undefined
  /**
   * The server has refused the login since the connect. Each request would send it again, and many accounts are locked
   * after a few refusals. So this connection counts as lost, and the one attempt to open it anew tells.
   */
  #isRefused = false
  readonly #running = new Map<Lane, Running>()

  /** The EXPLAIN keyword, with the option that makes this server indent its answer. */
  get explain(): string {
    const { drawsPlans } = this.#open().settings
    return drawsPlans ? 'EXPLAIN actions = 0, compact = 0, pretty = 0' : 'EXPLAIN'
  }

  /** Resolves to the server's version. */
  async connect(config: ConnectionConfig, signal?: AbortSignal): Promise<string> {
    await this.disconnect()
    this.#isRefused = false
    const client = await createClickhouseClient(config)
    this.#session = { client, isReadOnly: config.readOnly, settings: readAccountSettings([]) }
    try {
      const rows = await answerInTime(this.readAll(ACCOUNT_SETTINGS, 'user'), signal, NO_ANSWER)
      this.#session = { ...this.#session, settings: readAccountSettings(rows) }
      return String(rows[0]?.[0] ?? '').trim()
    } catch (error) {
      await this.disconnect()
      throw error
    }
  }

  async disconnect(): Promise<void> {
    if (!this.#session) return
    // The server would go on with a statement whose client is gone.
    await Promise.all([this.cancel('primary'), this.cancel('aux')])
    const { client } = this.#session
    this.#session = undefined
    await client.close().catch(() => {})
  }

  /** For our own statements, whose rows are all needed. */
  async readAll(sql: string, access: Access = 'readOnly'): Promise<Row[]> {
    const rows: Row[] = []
    for await (const batch of this.run(sql, { access, timeoutMs: 0 })) {
      for (const row of batch.rows) rows.push(row)
    }
    return rows
  }

  /**
   * Runs a statement and yields its rows, at least one batch. When the reader stops early, the statement
   * ends too.
   */
  async *run(
    sql: string,
    { access, lane, timeoutMs = this.statementTimeoutMs, ownFormat = true, bytesApart }: RunOptions,
  ): AsyncGenerator<Batch> {
    const { client, isReadOnly, settings } = await beforeSending(async () => this.#accepted())
    const write = isReadOnly || access !== 'user' ? clickhouseWriteReason(sql) : null
    if (write !== null && isReadOnly) throw new ReadOnlyViolationError(write)
    if (write !== null) throw new Error(`${ONLY_READS_HERE} (${write} is not allowed)`)
    const running: Running = { queryId: crypto.randomUUID(), abort: new AbortController() }
    const { signal } = running.abort
    if (lane) this.#running.set(lane, running)
    try {
      const { stream, summary, response_headers } = await client.exec({
        query: sql,
        query_id: running.queryId,
        abort_signal: signal,
        clickhouse_settings: {
          default_format: FORMAT,
          ...settings.always,
          ...settings.access(access === 'user' && isReadOnly ? 'userReads' : access),
          ...settings.timeLimit(timeoutMs),
        },
      })
      signal.addEventListener('abort', () => stream.destroy())
      const response = { stream, tag: response_headers['x-clickhouse-exception-tag'] }
      try {
        if (isClickhouseKill(sql)) {
          let hasStopped = false
          for await (const batch of readTable(response, settings.writesFailuresAsRows)) {
            hasStopped = true
            yield batch
          }
          if (!hasStopped) yield { columns: KILL_COLUMNS, rows: [] }
        } else if (returnsClickhouseRows(sql)) {
          const format = response_headers['x-clickhouse-format'] ?? FORMAT
          if (format !== FORMAT && !ownFormat) throw new Error(LEAVE_OUT_FORMAT)
          yield* format === FORMAT
            ? readTable(response, settings.writesFailuresAsRows, bytesApart)
            : readText(response)
        } else {
          await readToEnd(response)
          yield { columns: [], rows: [], writtenRows: Number(summary?.written_rows ?? 0) }
        }
      } finally {
        stream.destroy()
      }
    } catch (error) {
      this.#isRefused ||= isRefusedLogin(error)
      const reason = signal.aborted ? stoppedError(CANCELLED_BY_USER, error) : friendlyError(error)
      const isToldToStop = (await running.isToldToStop) ?? true
      throw stoppedStatement(reason, { sql, changes: !returnsClickhouseRows(sql), isToldToStop })
    } finally {
      if (lane && this.#running.get(lane) === running) this.#running.delete(lane)
    }
  }

  /** False when nothing runs there. */
  async cancel(lane: Lane): Promise<boolean> {
    const running = this.#running.get(lane)
    if (!running) return false
    running.isToldToStop = this.#stopOnServer(running.queryId)
    running.abort.abort()
    await running.isToldToStop
    return true
  }

  /** The server would go on with a statement whose request has ended. */
  async #stopOnServer(queryId: string): Promise<boolean> {
    const { client } = this.#open()
    const tell = (command: Parameters<typeof client.command>[0]) =>
      client.command({ ...command, abort_signal: AbortSignal.timeout(KILL_TIMEOUT_MS) }).then(
        () => true,
        () => false,
      )
    const kill = `KILL QUERY WHERE query_id = ${CLICKHOUSE.literal(queryId)} ASYNC`
    if (await tell({ query: kill })) return true
    // Not every account may kill, but each may put another statement in the place of its own.
    const replace = { clickhouse_settings: { replace_running_query: 1 as const } }
    return tell({ query: 'SELECT 1', query_id: queryId, ...replace })
  }

  #accepted(): Session {
    if (this.#isRefused) throw new ConnectionLostError('the server refused the login')
    return this.#open()
  }

  #open(): Session {
    if (!this.#session) throw new Error('not connected to ClickHouse')
    return this.#session
  }
}
