// What does the open session have by the user's doing? When it is lost, the next one is given the settings again: an
// UPDATE would otherwise change the table of another database. The rest, such as a temporary table, is gone.

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import type { TxnState } from '../../shared/history/txn-state'
import type { WorkerReply } from '../../shared/protocol/worker-response'
import { hasSideEffectCall, hasUnknownCall } from '../../shared/sql/function-calls'
import { isTxnExemptSql } from '../../shared/sql/is-txn-exempt-sql'
import { looksLikeWriteSql } from '../../shared/sql/looks-like-write-sql'
import { leadingKeyword, runSkeletonWithNames } from '../../shared/sql/sql-skeleton'
import type { SentRequest } from '../../shared/protocol/worker-request'
import {
  headOf,
  sessionChanges,
  type Possession,
  type SentStatement,
  type SessionChange,
} from './session-changes'

export interface LostPossession extends Possession {
  readonly failure?: string | undefined // of the attempt to give it to the new session
}

interface Contents {
  readonly kept: readonly Possession[]
  /** What the session before had, and this one has not, as far as statements name it. */
  readonly lost: readonly LostPossession[]
}

export class SessionMemory {
  #contents: Contents = { kept: [], lost: [] }
  /** As it was before the open transaction, and at each of its savepoints. */
  #earlier: readonly (Contents & { readonly savepoint?: string | undefined })[] = []
  #txnState: TxnState = 'none'
  #hasRun = false
  #hasWritten = false
  #hasCalledRoutine = false
  #untold: readonly LostPossession[] = []
  /** Routines may have set something in the session before, and nothing was changed since. */
  hasLostRoutines = false
  readonly #isSuccessor: boolean
  readonly #lacksRowNumbers: boolean

  /** `before` belongs to the lost session whose place this one takes. */
  constructor(
    readonly engine: ConnectionEngine,
    before?: SessionMemory,
  ) {
    this.#isSuccessor = before !== undefined
    if (before) {
      this.#contents = { kept: [], lost: before.#contents.lost }
      this.#untold = before.#untold
      this.hasLostRoutines = before.hasLostRoutines || before.#hasCalledRoutine
    }
    this.#lacksRowNumbers = before !== undefined && (before.#hasWritten || before.#lacksRowNumbers)
  }

  get kept(): readonly Possession[] {
    return this.#contents.kept
  }

  get lost(): readonly LostPossession[] {
    return this.#contents.lost
  }

  /** Returns what is gone and the user has not read of yet. They count as told then. */
  takeUntold(): readonly LostPossession[] {
    const untold = this.#untold
    this.#untold = []
    return untold
  }

  /** Notes that the session was given this again, or that it could not be. */
  inherit(possession: Possession, failure?: string): void {
    const { kept, lost } = this.#contents
    if (possession.again && failure === undefined) {
      this.#contents = { lost, kept: [...kept, possession] }
      return
    }
    const gone = { ...possession, failure }
    this.#untold = [...this.#untold, gone]
    if (gone.name !== undefined) this.#contents = { kept, lost: [...lost, gone] }
  }

  /** What a statement asks of the statements before it, which ran in the lost session: LAST_INSERT_ID(). */
  lostAnswerIn(sql: string): string | undefined {
    if (this.engine !== 'mysql' && this.engine !== 'sqlite') return undefined // others say so themselves
    const [rowNumber] = (this.#lacksRowNumbers && !this.#hasWritten && ROW_NUMBER.exec(sql)) || []
    const [count] = (this.#isSuccessor && !this.#hasRun && COUNT.exec(sql)) || []
    return (rowNumber ?? count)?.toUpperCase()
  }

  /** Notes that the session has ended, and an open transaction with it. */
  noteEnd(): void {
    this.#endTransaction({ isUndone: true })
  }

  /** Lets the user read of a lost transaction before anything runs outside of it, as it would be saved at once. */
  noteLostTransaction(): void {
    if (this.#txnState === 'none') return
    this.#txnState = 'none'
    this.#untold = [...this.#untold, { what: 'the open transaction' }]
  }

  noteFailure(txnState: TxnState): void {
    if (this.engine === 'duckdb') return // which tells of no transaction
    if (txnState === 'none') this.#endTransaction({ isUndone: true })
    this.#txnState = txnState
  }

  noteAnswer(request: SentRequest, reply: WorkerReply): void {
    const sql = request.kind === 'query' ? request.sql : ''
    const skeleton = runSkeletonWithNames(headOf(sql), this.engine).replace(/ ?;$/, '')
    const isEnd =
      request.kind === 'commitTxn' || request.kind === 'rollbackTxn' || ENDS.test(skeleton)
    const txnState =
      this.engine === 'duckdb' ? this.#stateByWords(skeleton, isEnd) : txnStateAfter(reply)
    if (txnState === undefined) return
    const before = this.#contents
    if (request.kind === 'query') this.#noteStatement(request, txnState)
    const wasFailed = this.#txnState === 'error'
    this.#txnState = txnState
    if (this.engine === 'mysql') return // which undoes none of it

    const [, savepoint, undoneTo] = SAVEPOINT.exec(skeleton) ?? []
    if (undoneTo !== undefined) {
      const at = this.#earlier.findLastIndex((one) => one.savepoint === undoneTo)
      if (at >= 0) this.#goBackTo(this.#earlier[at]!)
      this.#earlier = this.#earlier.slice(0, at + 1)
    } else if (isEnd || txnState === 'none') {
      const isUndone = wasFailed || request.kind === 'rollbackTxn' || UNDOES.test(skeleton)
      this.#endTransaction({ isUndone })
    }
    if (txnState === 'none') return
    if (this.#earlier.length === 0) this.#earlier = [isEnd ? this.#contents : before]
    if (savepoint !== undefined)
      this.#earlier = [...this.#earlier, { ...this.#contents, savepoint }]
  }

  #stateByWords(skeleton: string, isEnd: boolean): TxnState {
    if (isEnd) return 'none'
    return /^(?:begin|start)\b/.test(skeleton) ? 'active' : this.#txnState
  }

  #endTransaction({ isUndone }: { readonly isUndone: boolean }): void {
    const [first] = this.#earlier
    if (isUndone && first) this.#goBackTo(first)
    this.#earlier = []
  }

  /** The worker takes the page's role again after a rollback. */
  #goBackTo({ kept, lost }: Contents): void {
    const roles = this.#contents.kept.filter(({ isOfPage }) => isOfPage)
    const others = kept.filter(({ what }) => !roles.some((role) => role.what === what))
    this.#contents = { kept: [...others, ...roles], lost }
  }

  #noteStatement(request: SentStatement, txnState: TxnState): void {
    const { engine } = this
    const changes = sessionChanges(request, engine, txnState !== 'none')
    for (const change of changes) this.#note(change)
    if (request.internal) return
    this.#hasRun = true
    if (changes.length > 0) return
    this.#hasWritten ||= changesData(request.sql, engine)
    this.#hasCalledRoutine ||= callsRoutine(request.sql, engine)
  }

  #note({ isReleased = false, needsIt: _, formerly, ...possession }: SessionChange): void {
    const { what } = possession
    const { kept, lost } = this.#contents
    if (formerly !== undefined && !kept.some((one) => one.what === formerly)) return
    const isOther = (one: Possession) =>
      one.what !== what && one.what !== formerly && !(isReleased && one.what.startsWith(`${what} `))
    const others = kept.filter(isOther)
    this.#contents = {
      kept: isReleased ? others : [...others, possession],
      lost: lost.filter(isOther),
    }
  }
}

/** Whether a statement may change more than the session and its transaction. */
export function changesData(statement: string, engine: ConnectionEngine): boolean {
  const sql = headOf(statement)
  return (
    (looksLikeWriteSql(sql, engine) || hasSideEffectCall(sql, engine)) &&
    !isTxnExemptSql(sql, engine) &&
    !/^(?:set|reset)$/.test(leadingKeyword(sql, engine)) &&
    sessionChanges({ kind: 'query', sql }, engine, false).length === 0
  )
}

/** Whether a statement calls somebody's own routine, which may set anything in the session. */
function callsRoutine(statement: string, engine: ConnectionEngine): boolean {
  const sql = headOf(statement)
  if (engine !== 'postgres' && engine !== 'mysql') return false
  if (/^(?:call|do|execute)$/.test(leadingKeyword(sql, engine))) return true
  if (looksLikeWriteSql(sql, engine)) return false // INSERT INTO goods (name) only looks like a call
  return hasUnknownCall(sql, engine) && !hasSideEffectCall(sql, engine)
}

function txnStateAfter(reply: WorkerReply): TxnState | undefined {
  switch (reply.kind) {
    case 'queryResult':
      return reply.result.txnState
    case 'txnState':
    case 'editBatchResult':
      return reply.state
    case 'safeRunDone':
      return reply.outcome.txnState
    default:
      return undefined
  }
}

const ENDS = /^(?:commit|end|rollback(?! (?:\w+ )?to\b)|abort)\b/
const UNDOES = /^(?:rollback|abort)\b/
const SAVEPOINT =
  /^(?:savepoint (\S+)|(?:rollback|abort)(?: work| transaction)? to (?:savepoint )?(\S+))$/
const ROW_NUMBER =
  /\blast_insert_(?:id|rowid)\s*\(\s*\)|@@(?:session\s*\.\s*)?`?(?:identity|last_insert_id)\b|\blastval\s*\([^)]*\)|\bprevious value for\b/i
const COUNT = /\b(?:found_rows|row_count|(?:total_)?changes)\s*\(\s*\)/i
