// What Ketrel does on SQLite files.

import { realpath, rename, rm, stat } from 'node:fs/promises'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { errorWithCode, hasCode } from '../../shared/errors/error-code'
import { whenReleased } from '../../shared/errors/held-open'
import type { TxnState } from '../../shared/history/txn-state'
import { withSourceNames } from '../../shared/masking/source-names-in-sql'
import type { QueryResult, Row } from '../../shared/results/query-result'
import type { IntrospectOpts, SchemaInfo } from '../../shared/schema/schema-info'
import { assertAllowedOnReadOnly } from '../../shared/sql/assert-allowed-on-read-only'
import { aiReadOpts } from '../ai-read-limits'
import type {
  AiReadOptions,
  EditBatchOutcome,
  ExportBatch,
  GridEdit,
  QueryOptions,
  SqlEngineDriver,
} from '../driver'
import { commitCancelled } from '../edit-batch'
import { onlyStatement } from '../only-statement'
import {
  AI_NEEDS_ONE_STATEMENT,
  assertSameGeneration,
  EXPLAIN_NEEDS_ONE_STATEMENT,
  EXPORT_NEEDS_ONE_STATEMENT,
} from '../statement-refusals'
import type { SqliteScript } from './sqlite-connection'
import { NOT_CONNECTED, SqliteSession, type CallOptions } from './sqlite-session'

/**
 * Time for a side read to end by itself before it is stopped in favour of a commit.
 */
const SIDE_READ_GRACE_MS = 1_000

/**
 * All that belongs to one connect. It is set and dropped as a whole, so both sessions work on the
 * same path.
 */
interface OpenFile {
  readonly path: string
  readonly readOnly: boolean
  /**
   * Carries the user's statements, edits and transaction, and serves side reads too while it is
   * idle.
   */
  readonly main: SqliteSession
  /** For side reads while the main session is busy; it sees what is committed. */
  side?: SqliteSession
}

/**
 * Sends each request to one of two sessions on the same file. What the user runs goes to the main
 * one; side reads borrow it while it is idle and otherwise get a read-only session, so they need
 * not wait. Each call is marked 'user' or 'side', so that a cancel reaches only the kind it is
 * meant for.
 */
export class SqliteDriver implements SqlEngineDriver {
  #file: OpenFile | undefined
  /**
   * Set from outside and compared with the number that an edit batch brings along.
   */
  #generation = 0
  /**
   * Zero means no limit. It is sent along with each call, so a change does not touch a statement
   * that is already running.
   */
  #timeoutMs = 0

  async connect(config: ConnectionConfig, statementTimeoutMs = 0): Promise<string> {
    // Comes before the checks, so a connect that is refused also leaves the old file closed.
    await this.disconnect()
    const { database: path, readOnly } = config
    if (!path) throw errorWithCode('NO_FILE_CHOSEN', 'SQLite connection has no database file')
    const stats = await stat(path).catch(() => undefined)
    if (!stats) throw errorWithCode('FILE_MISSING', `database file not found: ${path}`)
    if (!stats.isFile()) throw errorWithCode('NOT_A_FILE', `not a file: ${path}`)
    this.#timeoutMs = statementTimeoutMs
    const main = new SqliteSession(path, readOnly, () => this.#makeWayForCommit())
    try {
      // The first call to the session shows whether SQLite accepts the file. #file is set only
      // after it, so a failure leaves the driver unconnected.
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
    // Cleared before the wait, so that requests arriving meanwhile are refused instead of reaching
    // a session that is closing.
    this.#file = undefined
    await Promise.all([file?.main.close(), file?.side?.close()])
  }

  getTxnState(): TxnState {
    return this.#file?.main.state.txnState ?? 'none'
  }

  setConnectionGen(generation: number): void {
    this.#generation = generation
  }

  lostDuringTransaction(): boolean {
    // The session's last known state outlives its loss. If that was 'active', the open transaction
    // is gone with it.
    return this.#file?.main.isLost === true && this.getTxnState() === 'active'
  }

  async setStatementTimeout(timeoutMs: number): Promise<void> {
    this.#timeoutMs = timeoutMs
  }

  async query(
    sql: string,
    params?: unknown[],
    { maxRows, maxBytes, autoBegin, foreignKeysOff, isUnlimited, onRows }: QueryOptions = {},
  ): Promise<QueryResult> {
    const { main } = this.#fileFor(sql)
    const script = { sql, params, maxRows, maxBytes, autoBegin, foreignKeysOff }
    const timeoutMs = isUnlimited ? 0 : this.#timeoutMs
    const result = await run(main, script, { caller: 'user', timeoutMs }, onRows)
    // Read after the run, because the script itself may have opened or ended a transaction.
    return { ...result, txnState: this.getTxnState() }
  }

  async sidebandQuery(
    sql: string,
    params?: unknown[],
    { timeoutMs }: { timeoutMs?: number | undefined } = {},
  ): Promise<QueryResult> {
    return this.#read({ sql, params }, timeoutMs)
  }

  async aiQuery(sql: string, params?: unknown[], options?: AiReadOptions): Promise<QueryResult> {
    const statement = onlyStatement(sql, 'sqlite', AI_NEEDS_ONE_STATEMENT)
    const script = { sql: statement, params, ...aiReadOpts(options) }
    return withSourceNames(sql, await this.#read(script, undefined, options?.signal), 'sqlite')
  }

  /** SQLite tells only what it would do, so there is nothing to analyze. */
  async explain(sql: string, _analyze: boolean, params: unknown[] = []): Promise<QueryResult> {
    const statement = onlyStatement(sql, 'sqlite', EXPLAIN_NEEDS_ONE_STATEMENT)
    const startedAt = performance.now()
    // Runs on the main session, so the plan takes in the user's temporary tables and uncommitted
    // changes of the schema.
    const plan = await this.#fileFor(sql).main.call('explain', [statement, params], {
      caller: 'user',
    })
    return {
      columns: [{ name: 'QUERY PLAN', dataTypeID: 0, dataTypeName: 'json' }],
      rows: [[plan]],
      rowCount: 1,
      durationMs: performance.now() - startedAt,
      txnState: this.getTxnState(),
    }
  }

  async *streamQueryForExport(sql: string, params: unknown[] = []): AsyncGenerator<ExportBatch> {
    // As this is a generator, the refusals here and below are thrown when the first batch is asked
    // for, not when the method is called.
    const { main } = this.#fileFor(sql)
    const statement = onlyStatement(sql, 'sqlite', EXPORT_NEEDS_ONE_STATEMENT)
    yield* main.stream('export', [statement, params], { caller: 'user' })
  }

  async cancelQuery(): Promise<boolean> {
    return (await this.#file?.main.cancel('user')) ?? false
  }

  async cancelAux(): Promise<boolean> {
    const { main, side } = this.#file ?? {}
    // A side read may run on either session. The main one is asked only if the side session had
    // nothing to cancel, and its user statements are spared.
    return ((await side?.cancel('side')) || (await main?.cancel('side'))) ?? false
  }

  async beginTransaction(): Promise<TxnState> {
    await this.#open.main.call('begin', [])
    return this.getTxnState()
  }

  async commitTransaction(): Promise<TxnState> {
    await this.#open.main.call('end', ['COMMIT'])
    return this.getTxnState()
  }

  async rollbackTransaction(): Promise<TxnState> {
    await this.#open.main.call('end', ['ROLLBACK'])
    return this.getTxnState()
  }

  async commitEditBatch(generation: number, updates: GridEdit[]): Promise<EditBatchOutcome> {
    const { main } = this.#open
    // Checked before anything is sent, since rows shown by an earlier connection may not be those
    // of this one.
    assertSameGeneration('edit batch', generation, this.#generation)
    const saving = main.call('applyEdits', [updates], { caller: 'user' })
    const outcome = await saving.catch((error: unknown) => {
      throw hasCode(error, 'STATEMENT_CANCELLED') ? commitCancelled(error) : error
    })
    return { state: this.getTxnState(), ...outcome }
  }

  introspect(opts?: IntrospectOpts): Promise<SchemaInfo> {
    // While the main session is busy this goes to the side session, which knows only the committed
    // schema.
    return this.#sideSession().call('introspect', [opts], { caller: 'side' })
  }

  /** Copies what is committed. What stood under the chosen name stays untouched until the copy is whole. */
  async backupTo(destination: string): Promise<{ bytes: number }> {
    // SQLite names its side files after the real file, so a symbolic link has to be resolved
    // before the suffixes are added.
    const path = await realpath(this.#open.path)
    for (const suffix of ['', ...SIDE_FILES]) {
      if (await isSameFile(destination, path + suffix)) {
        throw new Error('Choose a different file than the database itself.')
      }
    }
    // In the same folder as the destination, so that the rename stays within one file system. The
    // process id and the time keep two copies apart.
    const partialPath = `${destination}.${process.pid}-${Date.now()}.partial`
    // The user's own connection would copy nothing while it has uncommitted changes.
    const session = new SqliteSession(path, true)
    try {
      await session.call('copyTo', [partialPath])
      const { size } = await stat(partialPath)
      // SQLite would take the side files of an older database for those of the new one, and damage it.
      for (const suffix of SIDE_FILES) await rm(destination + suffix, { force: true })
      await whenReleased(() => rename(partialPath, destination), process.platform)
      return { bytes: size }
    } finally {
      await session.close()
      // Runs after a success too, when the partial file has already been renamed; force lets a
      // missing file pass.
      for (const suffix of ['', ...SIDE_FILES]) await rm(partialPath + suffix, { force: true })
    }
  }

  get #open(): OpenFile {
    if (!this.#file) throw new Error(NOT_CONNECTED)
    return this.#file
  }

  /** Even a file that is open for reading only would let a statement write another one. */
  #fileFor(sql: string): OpenFile {
    const request = { kind: 'query', sql } as const
    if (this.#open.readOnly) assertAllowedOnReadOnly(request, 'sqlite')
    return this.#open
  }

  async #read(
    script: SqliteScript,
    timeoutMs = this.#timeoutMs,
    signal?: AbortSignal,
  ): Promise<QueryResult> {
    // Called for its check alone: a read-only connection refuses the statement here before a
    // session is chosen.
    this.#fileFor(script.sql)
    const options = { caller: 'side', timeoutMs, signal } as const
    // readsOnly comes after the spread, so the script cannot switch it off.
    return run(this.#sideSession(), { ...script, readsOnly: true }, options)
  }

  /** Stops our own side read when a commit waits for it too long, since the commit would fail. */
  #makeWayForCommit(): void {
    const { main, side } = this.#file ?? {}
    if (!side?.isBusy) return
    setTimeout(() => {
      // Asked again after the wait, because the commit may have gone through by then. The empty
      // catch is there since nobody waits for this cancel.
      if (main?.state.isSaving) side.cancel('side', 'database is locked').catch(() => {})
    }, SIDE_READ_GRACE_MS)
  }

  #sideSession(): SqliteSession {
    const file = this.#open
    if (!file.main.isBusy) return file.main
    // True both when there is no side session yet (undefined) and when the last one was lost, so a
    // lost one is replaced on the next use.
    if (file.side?.isLost !== false) file.side = new SqliteSession(file.path, true)
    return file.side
  }
}

// What SQLite keeps beside a database while it is open, or after a crash.
const SIDE_FILES = ['-journal', '-wal', '-shm']

/**
 * Gathers the batches of a streamed script into one result. The columns and counts come with the
 * stream's return value, after the last batch.
 */
async function run(
  session: SqliteSession,
  script: SqliteScript,
  options: CallOptions,
  onRows?: (rows: readonly Row[]) => void,
): Promise<QueryResult> {
  const startedAt = performance.now()
  const answer = session.stream('run', [script], options)
  const rows: Row[] = []
  for (;;) {
    const next = await answer.next()
    if (next.done) return { ...next.value, rows, durationMs: performance.now() - startedAt }
    rows.push(...next.value.rows)
    // Gets all rows gathered so far, in the same growing array, not just the new batch.
    onRows?.(rows)
  }
}

async function isSameFile(path: string, other: string): Promise<boolean> {
  // As bigint, since inode numbers may be larger than a JavaScript number holds exactly, and two
  // files could then seem to be one.
  const [one, two] = await Promise.all(
    [path, other].map((name) => stat(name, { bigint: true }).catch(() => undefined)),
  )
  // Device and inode together identify a file under any name. A path that does not exist is the
  // same as nothing, not even as another missing one.
  return one !== undefined && one.dev === two?.dev && one.ino === two.ino
}
