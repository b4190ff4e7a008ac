// What remains staged when a commit has ended. The user may have gone on editing while it ran, and what was
// typed then must neither vanish nor count as saved.

import { isNoopEdit } from './is-noop-edit'
import { editKind, rowIdOf, type PendingEdit } from './pending-edit'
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
  for (const edit of sent) {
    if (editKind(edit) !== 'update') continue
    const row = rowIdOf(edit)
    savedValues.set(row, (savedValues.get(row) ?? new Map()).set(edit.column, edit.newValue))
  }
  return present.flatMap((edit) => {
    const saved = sentById.get(edit.id)
    if (saved && isUnchanged(edit, saved)) return []
    if (saved && editKind(edit) === 'insert') return changesOfNewRow(edit, saved, pkNamesOf(edit))
    const pkValues = newKeys.get(rowIdOf(edit))
    const renamed = pkValues ? { ...edit, pkValues, rowKey: rowKeyOf(pkValues) } : edit
    const moved = withSavedValues(renamed, savedValues.get(rowIdOf(edit)))
    if (!saved) return [moved]
    const next = { ...withoutMarks(moved), oldValue: saved.newValue }
    // The typed value is not compared, since the server may write it differently. Where only a row id names
    // the row, it has to be compared, because the id may come to stand for another row.
    return [next.originalRow ? next : { ...next, unguarded: true }]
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
        saved &&
        editKind(edit) === 'update' &&
        isNoopEdit(edit.oldValue, edit.newValue, edit.oldType)
      return !isSetBack || isUnchanged(edit, saved)
    })
    .map((edit) => (isUnknown && sentById.has(edit.id) ? doubted(edit) : edit))
}

function doubted(edit: PendingEdit): PendingEdit {
  return { ...edit, maybeCommitted: true, doubtedSinceStart: true }
}

function isUnchanged(edit: PendingEdit, saved: PendingEdit): boolean {
  if (editKind(edit) !== 'insert') return edit.newValue === saved.newValue
  const { values = {} } = edit
  return Object.keys(values).every((column) => values[column] === saved.values?.[column])
}

/** The new keys of the rows whose key the commit changed, by the rows' former ids. */
function changedKeys(sent: readonly PendingEdit[]): Map<string, KeyValues> {
  const keys = new Map<string, KeyValues>()
  for (const edit of sent) {
    if (editKind(edit) !== 'update' || !Object.hasOwn(edit.pkValues, edit.column)) continue
    const row = rowIdOf(edit)
    keys.set(row, { ...(keys.get(row) ?? edit.pkValues), [edit.column]: edit.newValue })
  }
  return keys
}

/** Turns what was typed into a new row during the commit into changes, since the row exists now. */
function changesOfNewRow(
  edit: PendingEdit,
  { values: savedValues = {} }: PendingEdit,
  pkNames: readonly string[],
): PendingEdit[] {
  const pkValues = Object.fromEntries(pkNames.map((name) => [name, savedValues[name] ?? null]))
  const isFound = pkNames.length > 0 && Object.values(pkValues).every((value) => value !== null)
  // The server made the key, which is not known here. The next commit asks before it adds the row once more.
  if (!isFound) return [doubted(edit)]
  const { tabId, schema, table, connectionGen, values = {} } = edit
  return Object.keys(values)
    .filter((column) => values[column] !== savedValues[column])
    .map((column) => ({
      ...{ id: freshId(), tabId, schema, table, connectionGen, column, pkValues },
      ...{ kind: 'update', rowKey: rowKeyOf(pkValues), rowIndex: -1, columnIndex: -1 },
      ...{ oldValue: savedValues[column] ?? null, newValue: values[column] ?? null },
      unguarded: true, // the types of the columns are not known here
    }))
}

/** Brings the loaded row up to date with what was saved: it is compared as a whole where only a row id names it. */
function withSavedValues(
  edit: PendingEdit,
  saved: ReadonlyMap<string, string | null> | undefined,
): PendingEdit {
  if (!saved || !edit.originalRow) return edit
  const originalRow = edit.originalRow.map((cell) => {
    const value = saved.get(cell.column)
    return value === undefined ? cell : { ...cell, value }
  })
  return { ...edit, originalRow }
}

function withoutMarks({ unguarded: _, maybeCommitted: __, ...edit }: PendingEdit): PendingEdit {
  return edit
}
