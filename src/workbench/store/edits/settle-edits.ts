// What remains staged when a commit has ended. The user may have gone on editing while it ran, and what was
// typed then must neither vanish nor count as saved.

import { isNoopEdit } from './is-noop-edit'
import { ownValue } from '../tables/own-value'
import {
  isChangedCell,
  isNewRow,
  rowIdOf,
  writesTheSame,
  type ChangedCell,
  type ExistingRowEdit,
  type NewRow,
  type PendingEdit,
} from './pending-edit'
import { rowKeyOf, type KeyValues } from './row-key-of'
import { freshId } from '../tabs/workbench-tab'

/** The edits that remain after a save: those that were staged or changed after `sent` went out. */
export function afterSave(
  present: readonly PendingEdit[],
  sent: readonly PendingEdit[],
  pkNamesOf: (edit: PendingEdit) => readonly string[],
): PendingEdit[] {
  const sentById = new Map(sent.map((edit) => [edit.id, edit]))
  const newKeys = changedKeys(sent)
  const savedValues = new Map<string, Map<string, string | null>>()
  for (const edit of sent.filter(isChangedCell)) {
    const row = rowIdOf(edit)
    savedValues.set(row, (savedValues.get(row) ?? new Map()).set(edit.column, edit.newValue))
  }
  return present.flatMap((edit): PendingEdit[] => {
    const saved = sentById.get(edit.id)
    if (saved && writesTheSame(edit, saved)) return []
    if (isNewRow(edit)) {
      return saved?.kind === 'insert' ? changesOfNewRow(edit, saved, pkNamesOf(edit)) : [edit]
    }
    const pkValues = newKeys.get(rowIdOf(edit))
    const renamed = pkValues ? { ...edit, pkValues, rowKey: rowKeyOf(pkValues) } : edit
    const moved = withSavedValues(renamed, savedValues.get(rowIdOf(edit)))
    if (saved?.kind !== 'update' || moved.kind !== 'update') return [moved]
    const next = { ...withoutMarks(moved), oldValue: saved.newValue }
    // The typed value is not compared, since the server may write it differently. Where only a row id names
    // the row, it has to be compared, because the id may come to stand for another row.
    return [next.originalRow ? next : { ...next, unguarded: true, awaitsRow: true }]
  })
}

/** The edits that remain after a failed commit. `isUnknown` means that nobody saw whether it took effect. */
export function afterFailure(
  present: readonly PendingEdit[],
  sent: readonly PendingEdit[],
  isUnknown = false,
): PendingEdit[] {
  const sentById = new Map(sent.map((edit) => [edit.id, edit]))
  return present
    .filter((edit) => {
      // Drops edits that the user has set back to the loaded value. They stayed only in case the commit succeeded.
      const saved = sentById.get(edit.id)
      const isSetBack =
        saved && edit.kind === 'update' && isNoopEdit(edit.oldValue, edit.newValue, edit.oldType)
      return !isSetBack || writesTheSame(edit, saved)
    })
    .map((edit) => (isUnknown && sentById.has(edit.id) ? doubted(edit) : edit))
}

function doubted(edit: PendingEdit): PendingEdit {
  return { ...edit, maybeCommitted: true, doubtedSinceStart: true }
}

/** The new keys of the rows whose key the commit changed, by the rows' former ids. */
function changedKeys(sent: readonly PendingEdit[]): Map<string, KeyValues> {
  const keys = new Map<string, KeyValues>()
  for (const edit of sent.filter(isChangedCell)) {
    if (!Object.hasOwn(edit.pkValues, edit.column)) continue
    const row = rowIdOf(edit)
    keys.set(row, { ...(keys.get(row) ?? edit.pkValues), [edit.column]: edit.newValue })
  }
  return keys
}

/** Turns what was typed into a new row during the commit into changes, since the row exists now. */
function changesOfNewRow(
  edit: NewRow,
  { values: savedValues }: NewRow,
  pkNames: readonly string[],
): PendingEdit[] {
  const savedOf = (column: string) => ownValue(savedValues, column) ?? null
  const pkValues = Object.fromEntries(pkNames.map((name) => [name, savedOf(name)]))
  const isFound = pkNames.length > 0 && Object.values(pkValues).every((value) => value !== null)
  // The server made the key, which is not known here. The next commit asks before it adds the row once more.
  if (!isFound) return [doubted(edit)]
  const { tabId, schema, table, connectionGen, values } = edit
  return Object.entries(values)
    .filter(([column, value]) => value !== ownValue(savedValues, column))
    .map(([column, newValue]) => ({
      id: freshId(),
      tabId,
      schema,
      table,
      kind: 'update',
      pkValues,
      rowKey: rowKeyOf(pkValues),
      column,
      oldValue: savedOf(column),
      newValue,
      connectionGen,
      unguarded: true, // the types of the columns are not known here
      awaitsRow: true,
    }))
}

/** Brings the loaded row up to date with what was saved: it is compared as a whole where only a row id names it. */
function withSavedValues(
  edit: ExistingRowEdit,
  saved: ReadonlyMap<string, string | null> | undefined,
): ExistingRowEdit {
  if (!saved || !edit.originalRow) return edit
  const originalRow = edit.originalRow.map((cell) => {
    const value = saved.get(cell.column)
    return value === undefined ? cell : { ...cell, value }
  })
  return { ...edit, originalRow }
}

function withoutMarks({
  unguarded: _,
  maybeCommitted: __,
  awaitsRow: ___,
  ...edit
}: ChangedCell): ChangedCell {
  return edit
}
