// What remains staged when a commit has ended. The user may have gone on editing while it ran, and what was
// typed then must neither vanish nor count as saved.

import { isNoopEdit } from './is-noop-edit'
import { ownValue } from '../../base/own-value'
import {
  isChangedCell,
  isNewRow,
  rowIdOf,
  writesTheSame,
  type ChangedCell,
  type ColumnValue,
  type ExistingRowEdit,
  type NewRow,
  type PendingEdit,
} from '../session/pending-edit'
import { rowKeyOf } from '../tables/row-key-of'
import { loadedRow, type StoredRows } from './stored-rows'

/** The edits that remain after a save: those that were staged or changed after `sent` went out. */
export function afterSave(
  present: readonly PendingEdit[],
  sent: readonly PendingEdit[],
  stored: StoredRows,
  pkNamesOf: (edit: PendingEdit) => readonly string[],
): PendingEdit[] {
  const sentById = new Map(sent.map((edit) => [edit.id, edit]))
  const savedRows = new Map<string, SavedRow>()
  for (const edit of sent.filter(isChangedCell)) {
    const row = rowIdOf(edit)
    const { cells } = savedRows.get(row) ?? { cells: new Map<string, string | null>() }
    const loaded = loadedRow(stored, edit.id)
    const cell = loaded.originalRow?.find(({ column }) => column === edit.column)
    cells.set(edit.column, cell ? cell.value : edit.newValue)
    savedRows.set(row, { cells, loaded })
  }
  return present.flatMap((edit): PendingEdit[] => {
    const saved = sentById.get(edit.id)
    if (saved && writesTheSame(edit, saved)) return []
    if (isNewRow(edit)) {
      return saved?.kind === 'insert'
        ? changesOfNewRow(edit, saved, stored, pkNamesOf(edit))
        : [edit]
    }
    const row = savedRows.get(rowIdOf(edit))
    const moved = row ? onSavedRow(edit, row) : edit
    if (saved?.kind !== 'update' || moved.kind !== 'update') return [moved]
    return [{ ...withoutMarks(moved), oldValue: row?.cells.get(moved.column) ?? null }]
  })
}

interface SavedRow {
  readonly cells: Map<string, string | null> // those that were sent, as they are stored
  readonly loaded: ReturnType<typeof loadedRow>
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

/** Turns what was typed into a new row during the commit into changes, since the row exists now. */
function changesOfNewRow(
  edit: NewRow,
  sent: NewRow,
  stored: StoredRows,
  pkNames: readonly string[],
): PendingEdit[] {
  const loaded = loadedRow(stored, edit.id)
  const cellOf = (column: string): Pick<ColumnValue, 'value' | 'type' | 'noEquality'> =>
    loaded.originalRow?.find((cell) => cell.column === column) ?? {
      value: ownValue(sent.values, column) ?? null,
      type: stored.columns.find(({ name }) => name === column)?.dataTypeName ?? '',
    }
  const pkValues = Object.fromEntries(pkNames.map((name) => [name, cellOf(name).value]))
  const isFound = pkNames.length > 0 && Object.values(pkValues).every((value) => value !== null)
  // The server made the key, which is not known here. The next commit asks before it adds the row once more.
  if (!isFound) return [doubted(edit)]
  const { tabId, schema, table, connectionGen, values } = edit
  return Object.entries(values)
    .filter(([column, value]) => value !== ownValue(sent.values, column))
    .map(([column, newValue]) => {
      const { value: oldValue, type: oldType, noEquality } = cellOf(column)
      return {
        id: `${edit.id} ${column}`, // the same for each commit that still waits
        tabId,
        schema,
        table,
        kind: 'update',
        pkValues,
        rowKey: rowKeyOf(pkValues),
        column,
        oldValue,
        oldType,
        ...(noEquality && { oldNoEquality: noEquality }),
        newValue,
        connectionGen,
        ...loaded,
      }
    })
}

/** An edit of a row that was just saved finds it by its new key, and compares it as it was saved. */
function onSavedRow(edit: ExistingRowEdit, { cells, loaded }: SavedRow): ExistingRowEdit {
  const now = (column: string, before: string | null) =>
    cells.has(column) ? cells.get(column)! : before
  const key = Object.entries(edit.pkValues).map(
    ([name, value]) => [name, now(name, value)] as const,
  )
  const pkValues = Object.fromEntries(key)
  const moved = { ...edit, pkValues, rowKey: rowKeyOf(pkValues) }
  const originalRow = moved.originalRow?.map((cell) => ({
    ...cell,
    value: now(cell.column, cell.value),
  }))
  // The user deletes what was shown, and not what others have changed since.
  if (moved.kind === 'delete') return { ...moved, originalRow: originalRow ?? [] }
  return { ...moved, ...(originalRow && { originalRow }), ...loaded }
}

function withoutMarks({ unguarded: _, maybeCommitted: __, ...edit }: ChangedCell): ChangedCell {
  return edit
}
