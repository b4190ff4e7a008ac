// A change to a table's row that the user made in the grid and has not committed. Until then it lives
// only here, so the record keeps all that writing it safely needs: the key, and the values as loaded.

import type { ErrorCode } from '../../../shared/errors/error-code'
import { ownValue } from '../../base/own-value'

export type KeyValues = Readonly<Record<string, string | null>>

/** When a row was read, and on which connection. */
export interface Reading {
  readonly at: number
  readonly connectionGen: number
}

/**
 * A value with the kind that SQLite stored it as. Its columns take values of any kind, and the
 * texts do not tell 5 from '5'.
 */
export interface StoredValue {
  readonly text: string | null
  readonly storage?: 'null' | 'integer' | 'real' | 'text' | 'blob' | undefined
}

/** A cell with a new value, a new row, or a row to delete. */
export type PendingEdit = ChangedCell | NewRow | DeletedRow

/** An edit of a row that is in the table. */
export type ExistingRowEdit = ChangedCell | DeletedRow

interface StagedEdit {
  readonly id: string
  readonly tabId: string
  readonly schema: string
  readonly table: string
  readonly maybeCommitted?: true // its commit was under way when the connection or the application ended
  readonly doubtedSinceStart?: true // that doubt arose in this run, and not when the application stopped
  readonly connectionGen: number
}

export interface ChangedCell extends StagedEdit {
  readonly kind: 'update'
  readonly pkValues: KeyValues
  readonly rowKey: string // of these values
  readonly column: string
  readonly oldValue: string | null // as loaded
  readonly oldType?: string
  readonly oldNoEquality?: true
  readonly newValue: string | null
  readonly originalRow?: readonly ColumnValue[] // the row as loaded; edits of one row share it
  readonly reading?: Reading // of that row; missing when an earlier run has loaded it
  readonly unguarded?: true // written without comparing old values
}

export interface NewRow extends StagedEdit {
  readonly kind: 'insert'
  readonly values: Readonly<Record<string, string | null>> // an absent column takes its default
  readonly copied?: Readonly<Record<string, StoredValue>> // the row of which it is a copy
}

export interface DeletedRow extends StagedEdit {
  readonly kind: 'delete'
  readonly pkValues: KeyValues
  readonly rowKey: string // of these values
  readonly originalRow: readonly ColumnValue[] // as loaded
  readonly unguarded?: true
}

export const isNewRow = (edit: PendingEdit): edit is NewRow => edit.kind === 'insert'
export const isChangedCell = (edit: PendingEdit): edit is ChangedCell => edit.kind === 'update'

/** Whether two states of an edit would write the same values. */
export function writesTheSame(edit: PendingEdit, former: PendingEdit): boolean {
  if (edit.kind === 'update') return former.kind === 'update' && edit.newValue === former.newValue
  if (edit.kind === 'delete') return former.kind === 'delete'
  if (former.kind !== 'insert') return false
  const { values } = edit
  return (
    values === former.values ||
    Object.keys(values).every((column) => values[column] === ownValue(former.values, column))
  )
}

/** Whether a new row has the value from the row that it is a copy of, and not from the user. */
export function isCopiedValue({ copied, values }: NewRow, column: string): boolean {
  const text = ownValue(copied, column)?.text
  return typeof text === 'string' && text === ownValue(values, column)
}

/** Identifies the row of an edit among those of all tables. */
export function rowIdOf({ schema, table, rowKey }: ExistingRowEdit): string {
  return JSON.stringify([schema, table, rowKey])
}

export interface ColumnValue {
  readonly column: string
  readonly value: string | null
  readonly type: string
  readonly noEquality?: true
}

export type PendingEdits = ReadonlyMap<string, readonly PendingEdit[]> // by tab id; no empty lists

export interface PendingEditsError {
  readonly message: string
  readonly outcome?: 'nothing-saved' | 'unknown' | undefined // where it is one of these for certain
  readonly editIds: readonly string[]
  readonly goneColumns?: readonly string[] | undefined // somebody has dropped them, so their edits can't be saved
  readonly code?: ErrorCode | undefined // where the page must know which error it is
}

export type PendingEditsErrors = ReadonlyMap<string, PendingEditsError> // of each tab's last commit, by tab id

export interface EditConflictReview {
  readonly tabId: string
  readonly items: readonly EditConflictItem[]
  readonly othersSaved?: boolean // the other edits are saved, since the table cannot undo them
}

export interface EditConflictItem {
  readonly id: string
  readonly op: PendingEdit['kind']
  readonly schema: string
  readonly table: string
  readonly rowLabel: string
  readonly pkValues: KeyValues // what the label says, for masking it; empty for a new row
  readonly editIds: readonly string[]
  readonly kind: 'changed' | 'gone' | 'kept' | 'duplicate' | 'maybe-saved' | 'unknown'
  readonly columns: readonly ConflictColumn[]
  readonly theirsRow?: readonly ColumnValue[]
  readonly isRestored?: boolean // maybe-saved: from a commit during which the application stopped
  readonly message?: string // duplicate: the server's, which names the key
}

export interface ConflictColumn {
  readonly column: string
  readonly original?: string | null
  readonly mine?: string | null
  readonly isCopied?: boolean // what is mine was copied from another row, and not typed
  readonly theirs?: string | null
  readonly changedByOther: boolean
}
