// A change to a table's row that the user made in the grid and has not committed. Until then it lives
// only here, so the record keeps all that writing it safely needs: the key, and the values as loaded.

import { ownValue } from '../tables/own-value'
import type { StoredValue } from '../tables/row-sql'
import { rowKeyOf } from './row-key-of'

export interface PendingEdit {
  readonly id: string
  readonly tabId: string
  readonly schema: string
  readonly table: string
  readonly kind?: 'update' | 'delete' | 'insert' // absent means update
  readonly pkValues: Readonly<Record<string, string | null>> // empty for inserts
  readonly rowKey?: string
  readonly column: string // empty for deletes and inserts
  readonly oldValue: unknown // update: the loaded cell as text or null; delete: the loaded row
  readonly oldType?: string
  readonly oldNoEquality?: true
  readonly originalRow?: readonly ColumnValue[] // the row as loaded: for a delete, and where only a row id names it
  readonly newValue: string | null
  readonly values?: Readonly<Record<string, string | null>> // insert: an absent column takes its default
  readonly copied?: Readonly<Record<string, StoredValue>> // insert: the row of which it is a copy
  readonly unguarded?: true // written without comparing old values, because the user said so
  readonly maybeCommitted?: true // its commit was under way when the connection or the application ended
  readonly doubtedSinceStart?: true // that doubt arose in this run, and not when the application stopped
  readonly rowIndex: number // -1 where there is none
  readonly columnIndex: number
  readonly connectionGen: number
}

export function editKind({ kind = 'update' }: PendingEdit): 'update' | 'delete' | 'insert' {
  return kind
}

/** Whether a new row has the value from the row that it is a copy of, and not from the user. */
export function isCopiedValue({ copied, values }: PendingEdit, column: string): boolean {
  const text = ownValue(copied, column)?.text
  return typeof text === 'string' && text === ownValue(values, column)
}

export function keyOfEdit({ rowKey, pkValues }: PendingEdit): string {
  return rowKey ?? rowKeyOf(pkValues)
}

/** Identifies the row of an edit among those of all tables. */
export function rowIdOf(edit: PendingEdit): string {
  return JSON.stringify([edit.schema, edit.table, keyOfEdit(edit)])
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
  readonly editIds: readonly string[]
  readonly tabId: string
}

export interface EditConflictReview {
  readonly tabId: string
  readonly items: readonly EditConflictItem[]
  readonly othersSaved?: boolean // the other edits are saved, since the table cannot undo them
}

export interface EditConflictItem {
  readonly id: string
  readonly op: 'update' | 'delete' | 'insert'
  readonly schema: string
  readonly table: string
  readonly rowLabel: string
  readonly pkValues: PendingEdit['pkValues'] // what the label says, for masking it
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
