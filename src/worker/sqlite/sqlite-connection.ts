// What Ketrel does on one open SQLite file. All of it blocks the thread that it runs on, so it lives in a
// process of its own and is reached through a `SqliteSession`.

import Database from 'better-sqlite3'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { translatePlaceholders } from '../../shared/engines/translate-placeholders'
import type { ColumnMeta, QueryResult, Row } from '../../shared/results/query-result'
import { estimateRowBytes, TARGET_CHUNK_BYTES } from '../../shared/results/result-bounds'
import type { IntrospectOpts, SchemaInfo } from '../../shared/schema/schema-info'
import { isTxnExemptSql } from '../../shared/sql/is-txn-exempt-sql'
import { leadingKeyword } from '../../shared/sql/sql-skeleton'
import { splitSqlStatements } from '../../shared/sql/split-statements'
import type { ExportBatch, GridEdit } from '../driver'
import { runEditBatch, type AppliedEdits, type EditSession, type RunResult } from '../edit-batch'
import { keepRows, type ReadOptions } from '../keep-rows'
import { sqlitePlanToJson, type SqlitePlanRow } from '../plans/sqlite-plan'
import {
  EXPORT_NEEDS_ROWS,
  ONLY_READS_HERE,
  PARAMS_NEED_ONE_STATEMENT,
  stoppedError,
} from '../statement-refusals'
import {
  exportedSqliteCell,
  normalizeSqliteCell,
  sqliteValueTypeName,
  toSqliteBinding,
} from './cells'
import { StateKeeper, type ConnectionState } from './connection-state'
import { introspectSqlite } from './introspect'
import { sqliteReadRefusal } from './read-refusal'
import { sqliteTypeName } from './type-name'

const ROWS_PER_BATCH = 500
const FOREIGN_KEYS_HOLD =
  'Foreign keys cannot be turned off within a transaction. Commit it or roll it back, then run this again.'
const BUSY_TIMEOUT_MS = 5_000 // for locks of other programs
// Once a change no longer fits into memory it goes to the file, which then nobody can read until the commit.
const CHANGES_IN_MEMORY_KIB = 512 * 1_024

export interface SqliteScript extends Omit<ReadOptions, 'onRows'> {
  readonly sql: string
  readonly params?: readonly unknown[] | undefined
  readonly autoBegin?: boolean | undefined
  readonly readsOnly?: boolean | undefined
  readonly foreignKeysOff?: boolean | undefined // until no transaction is open any more
}

export type ScriptResult = Pick<QueryResult, 'columns' | 'rowCount' | 'command' | 'truncated'>

/** Takes some rows; resolves when more are wanted. */
export type Deliver = (batch: ExportBatch) => Promise<void>

type Statement = Database.Statement<unknown[], Row>

export class SqliteConnection {
  /** Ends the read that runs, at its next turn, with this message. */
  stopReason: string | undefined
  readonly #database: Database.Database
  readonly #keeper: StateKeeper
  #owesForeignKeys = false // they were turned off for a script

  constructor(
    path: string,
    private readonly readOnly: boolean,
    private readonly tellState: () => Promise<void>,
  ) {
    this.#database = new Database(path, {
      readonly: readOnly,
      fileMustExist: true,
      timeout: BUSY_TIMEOUT_MS,
    })
    this.#database.pragma('foreign_keys = ON')
    this.#database.pragma(`query_only = ${readOnly ? 'ON' : 'OFF'}`)
    this.#database.pragma(`cache_spill = -${CHANGES_IN_MEMORY_KIB}`)
    this.#readHeader()
    this.#keeper = new StateKeeper(this.#database)
  }

  get state(): ConnectionState {
    return this.#keeper.state
  }

  /**
   * Restores the state before a kill. A file that is gone is reported by the first statement that names it.
   */
  async restore(statements: readonly string[]): Promise<void> {
    for (const sql of statements) await this.#runOne(sql, { sql }, ignoreRows).catch(() => {})
  }

  version(): string {
    return this.#database.prepare('SELECT sqlite_version()').pluck().get() as string
  }

  /** Delivers the rows of the last statement; an earlier one that fails ends the script. */
  async run(script: SqliteScript, deliver: Deliver): Promise<ScriptResult> {
    const { sql, params = [], autoBegin, readsOnly } = script
    const statements = splitSqlStatements(sql, 'sqlite')
    if (statements.length > 1 && params.length > 0) throw new Error(PARAMS_NEED_ONE_STATEMENT)
    if (script.foreignKeysOff) this.#turnOffForeignKeys()
    const queryOnly = this.#database.pragma('query_only', { simple: true })
    // An earlier script may have turned it off.
    if (this.readOnly || readsOnly) this.#database.pragma('query_only = ON')
    const opensTransaction =
      autoBegin === true &&
      !this.#database.inTransaction &&
      statements[0] !== undefined &&
      !runsOutsideTransaction(statements[0])
    if (opensTransaction) {
      this.#execute('BEGIN')
      this.#keeper.ownTransaction = 'script'
    }
    let result: ScriptResult = { columns: [], rowCount: 0, command: '', truncated: false }
    try {
      for (const [index, statement] of statements.entries()) {
        const isLast = index === statements.length - 1
        result = await this.#runOne(statement, script, isLast ? deliver : ignoreRows)
        if (!isLast) await this.#goOnUnlessStopped()
      }
      return result
    } catch (error) {
      // The user was never told of this transaction, and there is nothing in it yet.
      if (opensTransaction && !this.state.hasChanges) this.end('ROLLBACK')
      throw error
    } finally {
      this.#keeper.ownTransaction = undefined
      if (readsOnly && !this.readOnly) this.#database.pragma(`query_only = ${String(queryOnly)}`)
      this.#returnForeignKeys()
    }
  }

  /** Delivers all rows of one statement. */
  async export(sql: string, params: readonly unknown[], deliver: Deliver): Promise<void> {
    const statement = this.#prepare(sql, params)
    if (!statement.reader) throw new Error(EXPORT_NEEDS_ROWS)
    try {
      const batches = this.#read(statement, exportedSqliteCell)
      for await (const batch of batches) await deliver(batch)
    } finally {
      this.#keeper.noteEnd(commandOf(sql), statement.readonly)
    }
  }

  explain(sql: string, params: readonly unknown[]): string {
    const rows = this.#prepare(`EXPLAIN QUERY PLAN ${sql}`, params).all()
    const plan = rows.map(([id, parent, , detail]): SqlitePlanRow => ({
      id: Number(id),
      parent: Number(parent),
      detail: String(detail ?? ''),
    }))
    return JSON.stringify(sqlitePlanToJson(plan))
  }

  begin(): void {
    if (!this.#database.inTransaction) this.#execute('BEGIN')
  }

  end(command: 'COMMIT' | 'ROLLBACK'): void {
    if (this.#database.inTransaction) this.#execute(command)
    this.#returnForeignKeys()
  }

  #turnOffForeignKeys(): void {
    if (Number(this.#database.pragma('foreign_keys', { simple: true })) === 0) return
    // SQLite would ignore it, and the drop would delete what it was to spare.
    if (this.#database.inTransaction) throw new Error(FOREIGN_KEYS_HOLD)
    this.#database.pragma('foreign_keys = OFF')
    this.#owesForeignKeys = true
  }

  #returnForeignKeys(): void {
    if (!this.#owesForeignKeys || this.#database.inTransaction) return
    this.#database.pragma('foreign_keys = ON')
    this.#owesForeignKeys = false
  }

  async applyEdits(edits: readonly GridEdit[]): Promise<AppliedEdits> {
    const keeper = this.#keeper
    const { ownTransaction } = keeper
    const { txnState } = this.state
    const run: EditSession['run'] = async (sql, params) => {
      if (sql === 'BEGIN') keeper.ownTransaction = 'writing'
      if (sql === 'COMMIT') {
        keeper.ownTransaction = 'saving'
        await this.#goOnUnlessStopped()
      }
      return this.#execute(sql, params)
    }
    const session: EditSession = {
      run,
      insertReturning: async ({ sql, params, returning }) => {
        try {
          return this.#execute(`${sql} RETURNING ${returning}`, params)
        } catch (error) {
          if (codeOf(error) !== 'SQLITE_ERROR') throw error
          return this.#execute(sql, params) // somebody may have dropped one of the columns
        }
      },
      readChanged: async ({ sql, params }) => {
        try {
          return this.#execute(sql, params).rows
        } catch {
          return []
        }
      },
      isCancelled: () => this.stopReason !== undefined,
    }
    try {
      return await runEditBatch(session, txnState, edits)
    } finally {
      keeper.ownTransaction = ownTransaction
    }
  }

  introspect(opts?: IntrospectOpts): SchemaInfo {
    return introspectSqlite(this.#database, opts)
  }

  /** Copies the last committed state to a new file. */
  async copyTo(path: string): Promise<void> {
    // With a write-ahead log a copy can hold on to one state while others write. Without one it would keep
    // them from committing, so it begins anew when they do.
    if (this.#database.pragma('journal_mode', { simple: true }) === 'wal') {
      this.#database.exec('BEGIN; SELECT count(*) FROM sqlite_schema')
    }
    await this.#database.backup(path)
  }

  close(): void {
    this.#database.close()
  }

  async #runOne(sql: string, script: SqliteScript, deliver: Deliver): Promise<ScriptResult> {
    const { params, readsOnly } = script
    const refusal = readsOnly && sqliteReadRefusal(sql)
    if (refusal) throw new Error(refusal)
    const command = commandOf(sql)
    const statement = this.#prepare(sql, params ?? [])
    // What is only explained never runs.
    const onlyReads = statement.readonly || command === 'EXPLAIN'
    if (readsOnly && !onlyReads) throw new Error(ONLY_READS_HERE)
    const run = async (): Promise<ScriptResult> => {
      if (statement.reader) return this.#readBounded(statement, command, script, deliver)
      return { columns: [], rowCount: statement.run().changes, command, truncated: false }
    }
    const savesItself = !onlyReads && !this.#database.inTransaction && writeCommands.has(command)
    try {
      const result = await (savesItself ? this.#saveUnlessStopped(run) : run())
      this.#keeper.noteSuccess(sql, command)
      return result
    } finally {
      this.#keeper.noteEnd(command, onlyReads)
    }
  }

  /**
   * Left to itself SQLite commits within the statement and may work on for seconds, and a kill in that time
   * would call a change cancelled that is saved.
   */
  async #saveUnlessStopped(write: () => Promise<ScriptResult>): Promise<ScriptResult> {
    const database = this.#database
    const keeper = this.#keeper
    const { ownTransaction } = keeper
    const save = async () => {
      keeper.ownTransaction = 'saving'
      await this.#goOnUnlessStopped()
      database.exec('COMMIT')
    }
    keeper.ownTransaction = 'writing'
    database.exec('BEGIN')
    try {
      const result = await write().catch(async (error: unknown) => {
        // The constraint has decided how much is undone: OR FAIL keeps the rows before its own.
        if (database.inTransaction && isRefusedByConstraint(error)) await save()
        throw error
      })
      await save()
      return result
    } finally {
      keeper.ownTransaction = ownTransaction
      if (database.inTransaction) database.exec('ROLLBACK')
    }
  }

  /**
   * Reports the state and fails if the statement was stopped. So the session either knows the new state
   * before it decides about a kill, or its stop is received here.
   */
  async #goOnUnlessStopped(): Promise<void> {
    await this.tellState()
    // Messages are read between two turns, and the first may be the rest of the current one.
    await nextTurn()
    await nextTurn()
    if (this.stopReason !== undefined) throw stoppedError(this.stopReason)
  }

  async #readBounded(
    statement: Statement,
    command: string,
    script: SqliteScript,
    deliver: Deliver,
  ): Promise<ScriptResult> {
    const { kept, keep } = keepRows(script)
    let columns: ColumnMeta[] = []
    for await (const batch of this.#read(statement)) {
      columns = batch.columns
      if (!kept.truncated) {
        const before = kept.rows.length
        keep(batch.rows)
        if (kept.rows.length > before) await deliver({ columns, rows: kept.rows.slice(before) })
      }
      // A write with RETURNING is read to its end, where its last errors come.
      if (kept.truncated && statement.readonly) break
    }
    return {
      columns,
      rowCount: kept.rows.length,
      command: command || 'SELECT',
      truncated: kept.truncated,
    }
  }

  /** Yields the rows in batches. The first batch comes even without rows, since it holds the columns. */
  async *#read(
    statement: Statement,
    toCell: typeof exportedSqliteCell = normalizeSqliteCell,
  ): AsyncGenerator<ExportBatch> {
    let columns: ColumnMeta[] | undefined
    let rows: Row[] = []
    let bytes = 0
    for (const raw of statement.iterate()) {
      const types = (columns ??= columnsOf(statement, raw))
      const row = raw.map((value, index) => toCell(value, types[index]!.dataTypeName))
      rows.push(row)
      bytes += estimateRowBytes(row)
      if (rows.length < ROWS_PER_BATCH && bytes < TARGET_CHUNK_BYTES) continue
      yield { columns, rows }
      rows = []
      bytes = 0
      await nextTurn() // lets a cancel arrive
      // By its first row a write has changed all that it will, and stopping would keep that.
      if (statement.readonly && this.stopReason !== undefined) throw stoppedError(this.stopReason)
    }
    if (!columns || rows.length > 0) yield { columns: columns ?? columnsOf(statement), rows }
  }

  /** Fails for a file that is no database, and undoes what a process that died left half written. */
  #readHeader(): void {
    try {
      this.#database.pragma('schema_version')
    } catch (error) {
      if (!codeOf(error).startsWith('SQLITE_BUSY')) throw error // another program works on it, as it may
    }
  }

  #prepare(sql: string, params: readonly unknown[]): Statement {
    const translated = translatePlaceholders(sql, params)
    const statement = this.#database.prepare<unknown[], Row>(translated.sql).safeIntegers()
    if (translated.params.length > 0) statement.bind(...translated.params.map(toSqliteBinding))
    return statement.reader ? statement.raw() : statement
  }

  /** For our own statements and edits. */
  #execute(sql: string, params: readonly unknown[] = []): RunResult {
    const statement = this.#prepare(sql, params)
    const command = commandOf(sql)
    try {
      const rows = statement.reader
        ? statement.all().map((row) => row.map(normalizeSqliteCell))
        : []
      const changed = statement.reader ? rows.length : statement.run().changes
      this.#keeper.noteSuccess(sql, command)
      return { changed, rows }
    } finally {
      this.#keeper.noteEnd(command, statement.readonly)
    }
  }
}

const writeCommands = new Set([
  ...['INSERT', 'REPLACE', 'UPDATE', 'DELETE', 'WITH'],
  ...['CREATE', 'ALTER', 'DROP'],
])

function commandOf(sql: string): string {
  return leadingKeyword(sql, 'sqlite').toUpperCase()
}

function isRefusedByConstraint(error: unknown): boolean {
  return /^SQLITE_CONSTRAINT_(CHECK|NOTNULL|PRIMARYKEY|ROWID|TRIGGER|UNIQUE)$/.test(codeOf(error))
}

function codeOf(error: unknown): string {
  return (error as { code?: string }).code ?? ''
}

// SQLite ignores many settings, or refuses to detach, while a transaction is open.
function runsOutsideTransaction(statement: string): boolean {
  return (
    isTxnExemptSql(statement, 'sqlite') ||
    ['pragma', 'attach', 'detach'].includes(leadingKeyword(statement, 'sqlite'))
  )
}

function columnsOf(statement: Statement, firstRow?: Row): ColumnMeta[] {
  return statement.columns().map(({ name, type, column }, index) => ({
    name,
    dataTypeID: 0,
    dataTypeName: sqliteTypeName(type) || sqliteValueTypeName(firstRow?.[index]),
    ...(column !== null && column !== name && { sourceName: column }),
  }))
}

const ignoreRows: Deliver = async () => {}
