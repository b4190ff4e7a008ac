// Saves the staged edits of a grid: all of them, or none when one row changed or vanished meanwhile.
// PostgreSQL, MySQL and SQLite share it; each hands over how it runs one statement.

import type { EditConflict } from '../shared/edits/edit-batch'
import { ConnectionLostError } from '../shared/errors/connection-lost'
import { NOTHING_SAVED } from '../shared/errors/may-have-committed'
import type { TxnState } from '../shared/history/txn-state'
import type { GridEdit } from './driver'
import { serverErrorText } from './message-with-detail'
import { TRANSACTION_ABORTED } from './statement-refusals'

/** Runs an edit, or one of BEGIN, COMMIT, ROLLBACK and their savepoint forms; gives the rows changed. */
export type RunEdit = (sql: string, params?: unknown[]) => Promise<number>

export interface AppliedEdits {
  readonly applied: number
  readonly conflicts: EditConflict[] // when there are any, nothing was applied
}

/** In a transaction of the user it stays within a savepoint, and the transaction stays open. */
export async function runEditBatch(
  run: RunEdit,
  txnState: TxnState,
  edits: readonly GridEdit[],
): Promise<AppliedEdits> {
  if (txnState === 'error') throw new Error(TRANSACTION_ABORTED)
  const steps = txnState === 'active' ? inSavepoint : inTransaction
  await run(steps.begin)
  try {
    const conflicts = await applyEdits(run, edits)
    for (const step of conflicts.length > 0 ? steps.undo : steps.keep) await run(step)
    return { applied: conflicts.length > 0 ? 0 : edits.length, conflicts }
  } catch (error) {
    try {
      for (const step of steps.undo) await run(step)
    } catch {
      // The connection is gone, and the edits with it; the first error says why.
    }
    throw error
  }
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

const inTransaction = { begin: 'BEGIN', keep: ['COMMIT'], undo: ['ROLLBACK'] }
const inSavepoint = {
  begin: 'SAVEPOINT ketrel_edit_batch',
  keep: ['RELEASE SAVEPOINT ketrel_edit_batch'],
  undo: ['ROLLBACK TO SAVEPOINT ketrel_edit_batch', 'RELEASE SAVEPOINT ketrel_edit_batch'],
}

async function applyEdits(run: RunEdit, edits: readonly GridEdit[]): Promise<EditConflict[]> {
  const conflicts: EditConflict[] = []
  for (const [index, { sql, params, kind, label }] of edits.entries()) {
    const edit = `Edit ${index + 1} of ${edits.length}${label ? ` (${label})` : ''}`
    let changed: number
    try {
      changed = await run(sql, params)
    } catch (error) {
      if (kind === 'insert' && isDuplicateKeyError(error)) {
        return [...conflicts, { index, reason: 'duplicate' }] // nothing runs after it on PostgreSQL
      }
      if (error instanceof ConnectionLostError) throw error
      throw new Error(`${edit} failed: ${serverErrorText(error)}. ${NOTHING_SAVED}`, {
        cause: error,
      })
    }
    if (changed === 0 && kind !== 'insert') {
      conflicts.push({ index, reason: 'no-match' }) // go on, to report every stale row at once
    } else if (changed !== 1) {
      const problem = changed
        ? `matched ${changed} rows — the key does not identify a single row`
        : 'matched no row — it may have been changed or deleted since it was loaded'
      throw new Error(`${edit} ${problem}. ${NOTHING_SAVED}`)
    }
  }
  return conflicts
}
