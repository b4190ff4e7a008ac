// What became of the rows that a commit did not find as the user had seen them, and what the staged edits
// look like once the user has decided about them.

import type { EditConflict } from '../../../shared/edits/edit-batch'
import { plural } from '../../../shared/plural'
import type { EditBatch } from './build-edit-batch'
import {
  isChangedCell,
  isCopiedValue,
  isNewRow,
  type ChangedCell,
  type ColumnValue,
  type ConflictColumn,
  type EditConflictItem,
  type ExistingRowEdit,
  type PendingEdit,
  type KeyValues,
} from '../session/pending-edit'

export interface StatementConflict {
  readonly index: number // of the statement in the batch
  readonly reason: EditConflict['reason'] | 'maybe-saved'
  readonly message?: string | undefined
}

/** What the server has now; an empty record when the row is gone, and none when it was not read. */
export interface ConflictLookup {
  readonly row?: readonly ColumnValue[]
}

export interface ConflictSources {
  readonly edits: readonly PendingEdit[]
  readonly batch: EditBatch
  readonly conflicts: readonly StatementConflict[]
  readonly lookups: ReadonlyMap<number, ConflictLookup> // by statement
}

export function buildConflicts({
  edits,
  batch,
  conflicts,
  lookups,
}: ConflictSources): EditConflictItem[] {
  const byId = new Map(edits.map((edit) => [edit.id, edit]))
  return conflicts.flatMap(({ index, reason, message }): EditConflictItem[] => {
    const concerned = (batch.editIds[index] ?? []).flatMap((id) => byId.get(id) ?? [])
    const [first] = concerned
    if (!first) return []
    const { kind: op, schema, table } = first
    const about = { op, schema, table, editIds: concerned.map((edit) => edit.id) }
    if (first.kind === 'insert') {
      const kind = reason === 'maybe-saved' ? reason : 'duplicate'
      const columns = Object.entries(first.values).map(([column, mine]) => ({
        column,
        mine,
        changedByOther: false,
        isCopied: isCopiedValue(first, column),
      }))
      const isRestored = kind === 'maybe-saved' && !first.doubtedSinceStart
      const more = { isRestored, ...(message && { message }) }
      const id = `insert:${first.id}`
      return [{ ...about, id, pkValues: {}, rowLabel: 'new row', kind, columns, ...more }]
    }
    const { pkValues, rowKey } = first
    const lookup = lookups.get(index)
    const row = lookup?.row
    return [
      {
        ...about,
        id: `row:${rowKey}`,
        pkValues,
        rowLabel: rowLabel(pkValues),
        kind: reason === 'kept' ? 'kept' : row ? 'changed' : lookup ? 'gone' : 'unknown',
        columns: [
          ...updatedColumns(concerned.filter(isChangedCell), row),
          ...(batch.wholeRows.has(first.id) ? otherColumns(concerned, first, row) : []),
        ],
        ...(row && { theirsRow: row }),
      },
    ]
  })
}

export function rowLabel(
  pkValues: KeyValues,
  shown: (column: string, value: string | null) => string | null = (_, value) => value,
): string {
  return Object.entries(pkValues)
    .map(([column, value]) => `${column}=${shown(column, value) ?? 'NULL'}`)
    .join(', ')
}

export function conflictSummary(items: readonly EditConflictItem[]): string {
  const count = (...kinds: EditConflictItem['kind'][]) =>
    items.filter(({ kind }) => kinds.includes(kind)).length
  const restored = items.filter(({ isRestored }) => isRestored).length
  const mayBeSaved = (rows: number, when: string) =>
    part(rows, 'new row may', 'new rows may', `already be saved ${when}`)
  const parts = [
    part(count('changed', 'unknown'), 'row was', 'rows were', 'changed by someone else'),
    part(count('gone'), 'row was', 'rows were', 'deleted'),
    part(count('kept'), 'row was', 'rows were', 'kept as before by the server'),
    mayBeSaved(restored, 'from before Ketrel stopped'),
    mayBeSaved(count('maybe-saved') - restored, 'by an interrupted commit'),
    part(count('duplicate'), 'new row uses', 'new rows use', 'a key that already exists'),
  ]
  return `${parts.filter((part) => part !== '').join('; ')}. Review them to continue.`
}

/**
 * Whether the user may keep their own version. They may also keep a new row that was perhaps saved
 * already, since they can look.
 */
export function canKeepMine({ kind, op, theirsRow }: EditConflictItem): boolean {
  return kind === 'maybe-saved' || (kind === 'changed' && op !== 'insert' && !!theirsRow)
}

/**
 * Keeps the user's version. The next commit compares the values that were just read, but of the rest of the row only
 * what has not changed: an application may go on changing the same columns for ever.
 */
export function keepMine(
  edits: readonly PendingEdit[],
  item: EditConflictItem,
): readonly PendingEdit[] {
  if (!canKeepMine(item)) return edits
  const ids = new Set(item.editIds)
  if (item.kind === 'maybe-saved') {
    return edits.map((edit) => (ids.has(edit.id) ? withoutDoubt(edit) : edit))
  }
  const theirs = new Map(item.theirsRow?.map((value) => [value.column, value]))
  const changed = new Set(
    item.columns.flatMap(({ column, changedByOther }) => (changedByOther ? [column] : [])),
  )
  // If no difference can be seen here, comparing again would fail for ever, so the next commit does not compare.
  const isUnseen = ![...changed].some((column) => theirs.has(column))
  const unguarded = isUnseen && { unguarded: true as const }
  return edits.map((edit) => {
    if (!ids.has(edit.id) || isNewRow(edit)) return edit
    const originalRow = edit.originalRow?.flatMap(({ column }) =>
      changed.has(column) ? [] : (theirs.get(column) ?? []),
    )
    if (edit.kind === 'delete') return { ...edit, originalRow: originalRow ?? [], ...unguarded }
    const row = { ...edit, ...(originalRow && { originalRow }), ...unguarded }
    const now = theirs.get(edit.column)
    if (!now) return row
    const { value: oldValue, type, noEquality } = now
    const { oldNoEquality: _, ...others } = row
    return {
      ...others,
      oldValue,
      ...(type && { oldType: type }),
      ...(noEquality && { oldNoEquality: noEquality }),
    }
  })
}

export function takeTheirs(
  edits: readonly PendingEdit[],
  { editIds }: EditConflictItem,
): readonly PendingEdit[] {
  return edits.filter(({ id }) => !editIds.includes(id))
}

function updatedColumns(
  edits: readonly ChangedCell[],
  row: readonly ColumnValue[] | undefined,
): ConflictColumn[] {
  return edits.map(({ column, oldValue: original, newValue: mine }) =>
    compared({ column, original, mine }, row),
  )
}

/** The rest of a row that was compared as a whole. Once it has been read again, only what changed says anything. */
function otherColumns(
  edits: readonly PendingEdit[],
  { kind, originalRow = [], pkValues }: ExistingRowEdit,
  row: readonly ColumnValue[] | undefined,
): ConflictColumn[] {
  const edited = new Set(edits.filter(isChangedCell).map(({ column }) => column))
  const columns = originalRow
    .filter(({ column }) => !edited.has(column))
    .map(({ column, value }) => compared({ column, original: value }, row))
  const isNews = ({ column, changedByOther }: ConflictColumn) =>
    changedByOther && !Object.hasOwn(pkValues, column) // a row id is not among the columns that were read
  return row || kind === 'update' ? columns.filter(isNews) : columns
}

function compared(
  column: Omit<ConflictColumn, 'theirs' | 'changedByOther'>,
  row: readonly ColumnValue[] | undefined,
): ConflictColumn {
  const now = row?.find((value) => value.column === column.column)
  const changedByOther = row !== undefined && now?.value !== column.original
  return { ...column, ...(now && { theirs: now.value }), changedByOther }
}

function withoutDoubt({ maybeCommitted: _, ...edit }: PendingEdit): PendingEdit {
  return edit
}

function part(count: number, one: string, many: string, what: string): string {
  return count === 0 ? '' : `${count} ${plural(count, one, many)} ${what}`
}
