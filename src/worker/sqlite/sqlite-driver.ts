// What Ketrel does on SQLite files.

import { randomUUID } from 'node:crypto'
import { rename, rm, stat } from 'node:fs/promises'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import type { TxnState } from '../../shared/history/txn-state'
import type { QueryResult, Row } from '../../shared/results/query-result'
import type { IntrospectOpts, SchemaInfo } from '../../shared/schema/schema-info'
import { assertAllowedOnReadOnly } from '../../shared/sql/assert-allowed-on-read-only'
import { isSingleSqlStatement } from '../../shared/sql/split-statements'
import { aiReadOpts, type ReadLimits } from '../ai-read-limits'
import type {
  EditBatchOutcome,
  ExportBatch,
  GridEdit,
  QueryOptions,
  SqlEngineDriver,
} from '../driver'
import {
  AI_NEEDS_ONE_STATEMENT,
  assertSameGeneration,
  EXPLAIN_NEEDS_ONE_STATEMENT,
  EXPORT_NEEDS_ONE_STATEMENT,
} from '../statement-refusals'
import type { SqliteScript } from './sqlite-connection'
import { SqliteSession, type CallOptions } from './sqlite-session'

interface OpenFile {
  readonly path: string
  readonly readOnly: boolean
  readonly main: SqliteSession
  /** For side reads while the main session is busy; it sees what is committed. */
  side?: SqliteSession
}

export class SqliteDriver implements SqlEngineDriver {
  #file: OpenFile | undefined
  #generation = 0
  #timeoutMs = 0
  #lostChanges = false

  async connect(config: ConnectionConfig, statementTimeoutMs = 0): Promise<string> {
    await this.disconnect()
    const { database: path, readOnly } = config
    if (!path) throw new Error('SQLite connection has no database file')
    const stats = await stat(path).catch(() => undefined)
    if (!stats) throw new Error(`database file not found: ${path}`)
    if (!stats.isFile()) throw new Error(`not a file: ${path}`)
    this.#timeoutMs = statementTimeoutMs
    const main = new SqliteSession(path, readOnly)
    try {
      const version = await main.call('version', [])
      this.#file = { path, readOnly, main }
      return version
    } catch (error) {
      await main.close()
      throw error
    }
  }

  async disconnect(): Promise<void> {
    const file = this.#file
    this.#file = undefined
    await Promise.all([file?.main.close(), file?.side?.close()])
  }
}
