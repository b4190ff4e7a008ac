// Saves the staged edits of a grid: all of them, or none when one row changed or vanished meanwhile.
// PostgreSQL, MySQL and SQLite share it; each hands over how it runs one statement.

import type { EditBatchAnswer, EditConflict, RowLookup } from '../shared/edits/edit-batch'
import { ConnectionLostError } from '../shared/errors/connection-lost'
import { errorWithCode, type ErrorCode } from '../shared/errors/error-code'
import { NOTHING_SAVED } from '../shared/errors/may-have-committed'
import { isOnlyReading } from '../shared/errors/only-reads'
import type { TxnState } from '../shared/history/txn-state'
import type { Row } from '../shared/results/query-result'
import type { GridEdit } from './driver'
import { serverErrorText } from './message-with-detail'
import { TRANSACTION_ABORTED } from './statement-refusals'

/** What a statement did: the rows that it changed, and those that it returned. */
export interface RunResult {
  readonly changed: number
  readonly rows: readonly Row[]
  readonly insertId?: number | string | undefined
}

export interface EditSession {
  /** Runs an edit, one of BEGIN, COMMIT, ROLLBACK and their savepoint forms, or a look at a row. */
  run(sql: string, params?: unknown[]): Promise<RunResult>
  /** Adds a row and returns it as it was stored, on servers that can. */
  insertReturning?(edit: GridEdit & Required<Pick<GridEdit, 'returning'>>): Promise<RunResult>
  /** Reads changed rows. Without it, none are read. */
  readChanged?(lookup: RowLookup): Promise<readonly Row[]>
  /** Whether changes to a table stay when their transaction is undone. */
  savesAtOnce?(table: NonNullable<GridEdit['table']>): Promise<boolean>
  /** Whether the user has cancelled the batch, be it between two of its statements. */
  isCancelled(): boolean
}

export type AppliedEdits = EditBatchAnswer & { readonly conflicts: EditConflict[] }

/**
 * Saves the edits in a transaction of their own. If the user has one open, they stay within a savepoint of
 * it, and it stays open.
 */
export async function runEditBatch(
  session: EditSession,
  txnState: TxnState,
  edits: readonly GridEdit[],
): Promise<AppliedEdits> {
  if (txnState === 'error') throw new Error(TRANSACTION_ABORTED)
  const steps = txnState === 'active' ? inSavepoint : inTransaction
  try {
    return await attempt(session, steps, edits)
  } catch (error) {
    if (!(error instanceof ReturningRefusedError)) throw error
    return attempt({ ...session, insertReturning: undefined, readChanged: undefined }, steps, edits)
  }
}

async function attempt(
  session: EditSession,
  steps: typeof inTransaction,
  edits: readonly GridEdit[],
): Promise<AppliedEdits> {
  const done: Done = { saved: [], conflicts: [], stored: [] }
  const undo = async () => {
    for (const step of steps.undo) await session.run(step)
  }
  await session.run(steps.begin)
  try {
    await applyEdits(session, edits, done)
    if (done.conflicts.length === 0) {
      const stored = await storedRows(session, edits, done)
      if (session.isCancelled()) throw new Error(COMMIT_CANCELLED)
      for (const step of steps.keep) await session.run(step)
      const { conflicts } = done
      return { applied: edits.length, conflicts, ...(stored.length > 0 && { stored }) }
    }
  } catch (error) {
    try {
      await undo()
      const remains = error instanceof EditError && (await whatRemains(session, edits, done))
      if (remains)
        return { ...remains, failure: { index: error.editIndex, message: error.problem } }
    } catch {
      // The connection is gone, and the edits with it; the first error says why.
    }
    const isStopped = session.isCancelled() && !(error instanceof ConnectionLostError)
    throw isStopped ? commitCancelled(error) : error
  }
  await undo()
  return (await whatRemains(session, edits, done)) ?? { applied: 0, conflicts: done.conflicts }
}

interface Done {
  readonly saved: number[]
  readonly conflicts: EditConflict[]
  readonly stored: NonNullable<EditBatchAnswer['stored']>
}

/**
 * The new and changed rows as they are stored, triggers and computed columns included. Read before the commit, since
 * somebody else may change them right after it.
 */
async function storedRows(
  { readChanged }: EditSession,
  edits: readonly GridEdit[],
  { stored }: Done,
): Promise<Done['stored']> {
  const rows: Row[] = []
  for (const { changedRows } of edits) {
    if (changedRows && readChanged) rows.push(...(await readChanged(changedRows)))
  }
  return [...stored, ...rows.map(([index, ...values]) => ({ index: Number(index), values }))]
}

/** Reports what an undone batch has changed all the same, on tables that cannot undo anything. */
async function whatRemains(
  session: EditSession,
  edits: readonly GridEdit[],
  done: Done,
): Promise<AppliedEdits | undefined> {
  const { saved, conflicts } = done
  const [first] = saved
  const table = first === undefined ? undefined : edits[first]?.table
  if (!table || !(await session.savesAtOnce?.(table))) return undefined
  const stored = await storedRows(session, edits, done)
  return { applied: saved.length, conflicts, savedAlone: saved, stored }
}

/** An insert hit a primary key or another unique one, on any of the three engines. */
export function isDuplicateKeyError(error: unknown): boolean {
  const { code, errno, message } = (error ?? {}) as Record<string, unknown>
  return (
    ['23505', 'ER_DUP_ENTRY', 'SQLITE_CONSTRAINT_UNIQUE', 'SQLITE_CONSTRAINT_PRIMARYKEY'].includes(
      String(code),
    ) ||
    errno === 1062 ||
    /UNIQUE constraint failed|PRIMARY KEY must be unique/i.test(String(message))
  )
}

const COMMIT_CANCELLED = 'The commit was cancelled.'

export function commitCancelled(cause: unknown): Error {
  return errorWithCode('EDITS_UNDONE', `${COMMIT_CANCELLED} ${NOTHING_SAVED}`, { cause })
}

const inTransaction = { begin: 'BEGIN', keep: ['COMMIT'], undo: ['ROLLBACK'] }
const inSavepoint = {
  begin: 'SAVEPOINT ketrel_edit_batch',
  keep: ['RELEASE SAVEPOINT ketrel_edit_batch'],
  undo: ['ROLLBACK TO SAVEPOINT ketrel_edit_batch', 'RELEASE SAVEPOINT ketrel_edit_batch'],
}

async function applyEdits(
  session: EditSession,
  edits: readonly GridEdit[],
  { saved, conflicts, stored }: Done,
): Promise<void> {
  const wereAsLoaded = await findWatched(session, edits)
  for (const [index, edit] of edits.entries()) {
    const { kind, label, rows = 1, watch } = edit
    const name = `Edit ${index + 1} of ${edits.length}${label ? ` (${label})` : ''}`
    let outcome: RunResult | 'no-match' | 'kept'
    if (session.isCancelled()) throw new EditError(index, COMMIT_CANCELLED)
    try {
      outcome = watch
        ? await runWatched(session, edit, watch, wereAsLoaded.has(index))
        : await runEdit(session, edit)
    } catch (error) {
      if (kind === 'insert' && isDuplicateKeyError(error)) {
        conflicts.push({ index, reason: 'duplicate', message: serverErrorText(error) })
        return // nothing runs after it on PostgreSQL
      }
      const isRefused = error instanceof ReturningRefusedError
      if (isRefused || error instanceof ConnectionLostError) throw error
      if (session.isCancelled()) throw new EditError(index, COMMIT_CANCELLED, error)
      throw new EditError(index, `${name} failed: ${serverErrorText(error)}.`, error)
    }
    if (typeof outcome === 'string') {
      conflicts.push({ index, reason: outcome })
      continue // to report every stale row at once
    }
    const { changed } = outcome
    if (changed === 0 && kind !== 'insert') {
      conflicts.push({ index, reason: 'no-match' })
      continue
    }
    if (changed > 0) saved.push(index)
    if (changed !== rows) {
      const problem = changed
        ? `matched ${changed} rows — the key does not identify a single row`
        : 'added no row — a trigger or a rule of the server kept it out'
      throw new EditError(index, `${name} ${problem}.`)
    }
    const [values] = outcome.rows
    if (edit.returning && values) stored.push({ index, values: [...values] })
  }
}

async function runEdit({ run, insertReturning }: EditSession, edit: GridEdit): Promise<RunResult> {
  const { sql, params = [], returning } = edit
  return returning && insertReturning ? insertReturning({ ...edit, returning }) : run(sql, params)
}

/**
 * Finds the watched edits whose row is still as it was loaded. This runs before all edits, since those may
 * change the row themselves, by a cascade or a trigger.
 */
async function findWatched({ run }: EditSession, edits: readonly GridEdit[]): Promise<Set<number>> {
  const found = new Set<number>()
  for (const [index, { watch }] of edits.entries()) {
    if (!watch) continue
    const { rows } = await run(watch.asLoaded.sql, watch.asLoaded.params)
    if (rows.length > 0) found.add(index)
  }
  return found
}

/**
 * Runs an edit that found no row at first, and looks at the row before and after it to see why. A row that
 * is gone as wished counts as deleted.
 */
async function runWatched(
  { run }: EditSession,
  { sql, params = [], kind }: GridEdit,
  { row, mayMove }: NonNullable<GridEdit['watch']>,
  wasAsLoaded: boolean,
): Promise<RunResult | 'no-match' | 'kept'> {
  const look = async () => (await run(row.sql, row.params)).rows[0]
  const before = await look()
  if (!before) return wasAsLoaded || (kind === 'delete' && !mayMove) ? gone : 'no-match'
  if (!wasAsLoaded) return 'no-match'
  const result = await run(sql, params)
  if (result.changed > 0) return result
  const after = await look()
  // A trigger may have turned the change into another one, such as a mark for deletion. That counts as
  // done.
  const isKept = after && JSON.stringify(after) === JSON.stringify(before)
  return isKept ? 'kept' : gone
}

const gone: RunResult = { changed: 1, rows: [] }

/** Thrown when the server saves the rows but does not return them, because a policy or a rule forbids that. */
export class ReturningRefusedError extends Error {}

class EditError extends Error {
  readonly code = 'EDITS_UNDONE' satisfies ErrorCode
  readonly onlyReads: boolean
  constructor(
    readonly editIndex: number,
    readonly problem: string,
    cause?: unknown,
  ) {
    super(`${problem} ${NOTHING_SAVED}`, { cause })
    this.onlyReads = isOnlyReading(cause)
  }
}
