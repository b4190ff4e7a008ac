// Keeps track of what a SQLite connection would lose when its process is killed, which is how a statement
// is stopped. Also knows the statements that restore the settings in the next process.

import type Database from 'better-sqlite3'
import { SQLITE } from '../../shared/engines/sql-dialect'
import { singleQuoted } from '../../shared/engines/text-literals'
import type { TxnState } from '../../shared/history/txn-state'
import { pragmaWithValue } from './read-refusal'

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
    const wasIgnored = inTransaction && (pragma === 'foreign_keys' || pragma === 'journal_mode')
    if (connectionSettings.has(pragma) && !wasIgnored) {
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

// These settings last as long as the connection. The other pragmas do something once, or are stored in the
// file.
const connectionSettings = new Set([
  ...['foreign_keys', 'recursive_triggers', 'ignore_check_constraints', 'query_only'],
  ...['legacy_alter_table', 'case_sensitive_like', 'reverse_unordered_selects', 'trusted_schema'],
  ...['journal_mode', 'journal_size_limit', 'locking_mode', 'synchronous', 'secure_delete'],
  ...['fullfsync', 'checkpoint_fullfsync', 'wal_autocheckpoint', 'busy_timeout', 'max_page_count'],
  ...['cache_size', 'cache_spill', 'mmap_size', 'temp_store', 'threads', 'cell_size_check'],
  ...['automatic_index', 'analysis_limit'],
])
