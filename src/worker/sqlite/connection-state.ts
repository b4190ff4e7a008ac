// Keeps track of what a SQLite connection would lose when its process is killed, which is how a statement
// is stopped. Also knows the statements that restore the settings in the next process.

import type Database from 'better-sqlite3'
import { SQLITE } from '../../shared/engines/sql-dialect'
import { singleQuoted } from '../../shared/engines/text-literals'
import type { TxnState } from '../../shared/history/txn-state'
import { changesConnection, pragmaWithValue } from '../../shared/sql/sqlite-pragma'

export interface ConnectionState {
  readonly txnState: TxnState
  readonly hasChanges: boolean // in the open transaction
  readonly hasTemporary: boolean // tables and the like that only this connection has
  readonly survivesKill: boolean // without a journal on disk, half a change would stay in the file
  readonly isSaving: boolean // after a kill nobody would know whether the change was saved
  readonly restoreWith: readonly string[]
}

/** Has to be told of every statement that ran on the connection. */
export class StateKeeper {
  /**
   * Set while a transaction is open that the user does not know of: for a script, or around a single write.
   */
  ownTransaction: 'script' | 'writing' | 'saving' | undefined
  readonly #countTemporary: Database.Statement<[], number>
  readonly #readCounts: Database.Statement<[], bigint[]>
  #counts: readonly bigint[] = []
  #hasChanges = false
  #hasTemporary = false
  #survivesKill = true
  #attached: readonly { name: string; file: string }[] = []
  readonly #settings = new Set<string>()
  #transactionSteps: string[] = []

  constructor(private readonly database: Database.Database) {
    this.#countTemporary = database
      .prepare<[], number>('SELECT count(*) FROM sqlite_temp_schema')
      .pluck()
    this.#readCounts = database
      .prepare<[], bigint[]>('SELECT last_insert_rowid(), changes(), total_changes()')
      .raw()
      .safeIntegers()
  }

  get state(): ConnectionState {
    const isAroundWrite = this.ownTransaction === 'writing' || this.ownTransaction === 'saving'
    const isActive = this.database.inTransaction && !isAroundWrite
    return {
      txnState: isActive ? 'active' : 'none',
      hasChanges: isActive && this.#hasChanges,
      hasTemporary: this.#hasTemporary,
      survivesKill: this.#survivesKill,
      isSaving: this.ownTransaction === 'saving',
      restoreWith: [
        ...countingAgain(this.#counts),
        ...this.#attached.map(
          ({ name, file }) => `ATTACH ${singleQuoted(file)} AS ${SQLITE.quoteIdent(name)}`,
        ),
        ...this.#settings,
        ...(this.ownTransaction === undefined ? this.#transactionSteps : []),
      ],
    }
  }

  /**
   * Notes the end of a statement. It counts after a failure too, which may have left a part of its changes
   * or ended the transaction.
   */
  noteEnd(command: string, onlyReads: boolean): void {
    const { database } = this
    const mayHaveChanged = !onlyReads && command !== 'BEGIN' // BEGIN IMMEDIATE only takes a lock
    this.#hasChanges = database.inTransaction && (this.#hasChanges || mayHaveChanged)
    if (!onlyReads) this.#counts = this.#readCounts.get() ?? []
    if (!database.inTransaction) this.#transactionSteps = []
    if (command === 'ATTACH' || command === 'DETACH') {
      const files = database.pragma('database_list') as { name: string; file: string }[]
      this.#attached = files.filter(({ name }) => name !== 'main' && name !== 'temp')
    }
    this.#hasTemporary =
      this.#countTemporary.get() !== 0 || this.#attached.some(({ file }) => file === '')
  }

  noteSuccess(sql: string, command: string): void {
    const { inTransaction } = this.database
    const pragma = command === 'PRAGMA' ? (pragmaWithValue(sql)?.name.toLowerCase() ?? '') : ''
    if (inTransaction) {
      // BEGIN IMMEDIATE is restored as a plain BEGIN: another program may take the lock between the two
      // processes.
      if (command === 'BEGIN') this.#transactionSteps.push('BEGIN')
      const isStep = savepointCommands.has(command) || pragma === 'defer_foreign_keys'
      if (isStep && !this.#hasChanges) this.#transactionSteps.push(sql)
    }
    if (pragma === 'journal_mode') this.#survivesKill = this.#keepsJournalsOnDisk()
    if (changesConnection(sql, inTransaction) !== undefined) {
      this.#settings.delete(sql) // so that it comes last
      this.#settings.add(sql)
    }
  }

  #keepsJournalsOnDisk(): boolean {
    return ['main', ...this.#attached.map(({ name }) => name)].every((name) => {
      const mode = this.database.pragma(`${SQLITE.quoteIdent(name)}.journal_mode`, { simple: true })
      return mode !== 'memory' && mode !== 'off'
    })
  }
}

const savepointCommands = new Set(['SAVEPOINT', 'RELEASE', 'ROLLBACK'])

/**
 * Returns the statements after which SQLite answers as before when it is asked for the row that was inserted last, and
 * for how many were changed. They count on a row that only this connection has.
 */
function countingAgain([rowid = 0n, changes = 0n, total = 0n]: readonly bigint[]): string[] {
  if (total === 0n) return []
  const counter = `temp."ketrel's counter"`
  const change = (times: bigint) =>
    `INSERT INTO ${counter} WITH RECURSIVE n (i) AS ` +
    `(SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${times}) ` +
    `SELECT ${rowid} FROM n WHERE true ON CONFLICT DO UPDATE SET id = id`
  const before = total - changes > MOST_COUNTED ? 1n : total - changes
  return [
    `CREATE TABLE ${counter} (id INTEGER PRIMARY KEY)`,
    ...(before > 0n ? [change(before)] : []),
    changes > 0n ? change(changes) : `DELETE FROM ${counter} WHERE false`,
    `DROP TABLE ${counter}`,
  ]
}

const MOST_COUNTED = 1_000_000n // takes a quarter of a second; few ask for the total of a whole day
