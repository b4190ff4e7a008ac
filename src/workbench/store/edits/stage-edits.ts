// Changes of the grid are collected here and reach the database only with the commit. Each action reads the
// store once and writes it once, so that pasting thousands of cells is one change.
//
// A tab holds at most one edit for each place: a cell, a row to delete, a new row. Editing a place again
// replaces its edit and keeps the value as loaded, which the commit compares.

import type { Row } from '../../../shared/results/query-result'
import { activeTab } from '../tabs/patch-tab'
import type { SessionGet, SessionSet } from '../session/session'
import { freshId } from '../session/workbench-tab'
import { cellToText } from '../tables/cell-to-text'
import { dateReader, requirePk, requireTableTarget, type EditTarget } from './edit-target'
import { editsOf, errorsElsewhere, withTabEdits } from './edits-by-tab'
import { isNoopEdit } from './is-noop-edit'
import { isNewRow, type NewRow, type PendingEdit } from '../session/pending-edit'
import { readingOf } from '../tables/reading'
import { withoutReview } from './resolve-edit-conflict'
import { rowAsSeen } from '../tables/row-as-seen'
import { rowKeyOf } from '../tables/row-key-of'
import { wholeRow } from './whole-row'
import type { CellChange } from '../session/table'

/**
 * The last three mean that nothing was staged for the cell. queueCellEdits counts them together as
 * skipped, while queueCellEdit throws for 'deleted' and 'set-by-server' and passes over 'missing'
 * in silence.
 */
type Outcome = 'queued' | 'unchanged' | 'deleted' | 'set-by-server' | 'missing'

/** The tab's edits by place, in the order in which they were staged. */
type Staged = Map<string, PendingEdit>

/**
 * Stages one cell through applyCellEdit, which changes only a copy of the tab's edits. Where the
 * edit is refused, it throws before the store, so the session stays as it was.
 */
export function queueCellEdit(
  set: SessionSet,
  get: SessionGet,
  rowIndex: number,
  columnIndex: number,
  value: string | null,
  seen?: Row,
): void {
  const target = requireTableTarget(get)
  if (!target) return
  const staged = stagedOf(get, target.tabId)
  const { size } = staged
  const cell = { rowIndex, columnIndex, value, seen }
  const outcome = applyCellEdit(staged, target, cell, stagingOf(get))
  if (outcome === 'deleted') {
    throw new Error('this row is marked for deletion — restore it before editing')
  }
  if (outcome === 'set-by-server') {
    throw new Error('the server sets the values of this column itself')
  }
  // 'unchanged' may still have removed an earlier edit of the cell, which shows in the smaller
  // size and has to be stored. Otherwise the session isn't touched at all. The tab's errors stay
  // while an edit is added and go when one is taken back.
  if (outcome === 'queued' || staged.size < size) {
    store(set, target.tabId, staged, { keepsError: outcome === 'queued' })
  }
}

/**
 * All cells go through the same map, so a cell that comes twice sees its first edit and ends with
 * the last value. With one new value, one equal to the loaded value and one in a row marked for
 * deletion, the counts are 1, 1 and 1.
 */
export function queueCellEdits(
  set: SessionSet,
  get: SessionGet,
  cells: readonly CellChange[],
): { queued: number; unchanged: number; skipped: number } {
  const counts = { queued: 0, unchanged: 0, skipped: 0 }
  const target = cells.length > 0 ? requireTableTarget(get) : undefined
  if (!target) return counts
  const staging = stagingOf(get)
  const staged = stagedOf(get, target.tabId)
  const { size } = staged
  for (const cell of cells) {
    const outcome = applyCellEdit(staged, target, cell, staging)
    counts[outcome === 'queued' || outcome === 'unchanged' ? outcome : 'skipped']++
  }
  // Without a queued cell, the map can only have shrunk, so its size tells whether there is
  // anything to write. With one, the size proves nothing, since a replaced edit leaves it equal.
  if (counts.queued > 0 || staged.size !== size) store(set, target.tabId, staged)
  return counts
}

/** Marks the rows, or takes the marks off when all of them are marked. */
export function queueRowDeletes(
  set: SessionSet,
  get: SessionGet,
  rowIndexes: readonly number[],
): void {
  const target = requireTableTarget(get)
  if (!target) return
  const { tabId, schema, table, columns } = target
  // Indexes without a loaded row, or of rows already deleted, drop out here. The keys of all rows
  // are read before the first is staged.
  const rows = rowIndexes.flatMap((rowIndex) => {
    const row = target.rows[rowIndex]
    if (!row || target.deletedRows.has(rowIndex)) return []
    const pkValues = requirePk(target, row, 'delete')
    const rowKey = rowKeyOf(pkValues)
    return [{ row, pkValues, rowKey, place: deletePlace(rowKey) }]
  })
  if (rows.length === 0) return
  const staged = stagedOf(get, tabId)
  // With rows 1 and 2 selected and only row 1 marked, the first call marks row 2 as well, and the
  // second takes off both marks.
  if (rows.every(({ place }) => staged.has(place))) {
    for (const { place } of rows) staged.delete(place)
  } else {
    const { connectionGen } = get()
    for (const { row, pkValues, rowKey, place } of rows) {
      // A row that is marked already keeps its edit, with the id and the original row that it has.
      if (staged.has(place)) continue
      staged.set(place, {
        id: freshId(),
        tabId,
        schema,
        table,
        kind: 'delete',
        pkValues,
        rowKey,
        originalRow: wholeRow(columns, row),
        connectionGen,
      })
    }
  }
  store(set, tabId, staged)
}

/** Stages new rows, which need no key. Returns how many. */
export function queueInserts(
  set: SessionSet,
  get: SessionGet,
  rows: readonly Readonly<Record<string, string | null>>[],
  copied?: NewRow['copied'],
): number {
  const target = requireTableTarget(get)
  if (!target || rows.length === 0) return 0
  stageInserts(
    set,
    get,
    target,
    rows.map((row) => {
      const values = Object.entries(row).map(([column, value]) => [
        column,
        target.asStored(column, value),
      ])
      // All rows of one call share the same `copied` object. unfilled-copies.ts looks copies up by
      // the identity of that object, so it must be passed on and not cloned.
      return { values: Object.fromEntries(values) as typeof row, ...(copied && { copied }) }
    }),
  )
  return rows.length
}

/** Stages new rows in a tab that may not be in front any more. */
export function stageInserts(
  set: SessionSet,
  get: SessionGet,
  {
    tabId,
    schema,
    table,
    setByServer,
  }: Omit<EditTarget, 'columns' | 'rows' | 'pkNames' | 'asStored'>,
  rows: readonly Pick<NewRow, 'values' | 'copied'>[],
): void {
  const { connectionGen } = get()
  const staged = stagedOf(get, tabId)
  for (const { values: row, copied } of rows) {
    // The id is also the place of a new row in the map, as in placeOf. Two new rows with equal
    // values therefore stay two edits.
    const id = freshId()
    // Values for columns that the server sets are left out without an error, so that a copied or
    // pasted row can still be staged.
    const values = Object.entries(row).filter(([column]) => !setByServer.has(column))
    staged.set(id, {
      id,
      tabId,
      schema,
      table,
      kind: 'insert',
      values: Object.fromEntries(values),
      connectionGen,
      ...(copied && { copied }),
    })
  }
  store(set, tabId, staged)
}

/**
 * Changes new rows that are already staged. The changes are first gathered by id, the later one
 * winning: name 'x', n '1', name 'y' for one row become name 'y' and n '1'. Ids that no staged new
 * row has are ignored.
 */
export function updatePendingInserts(
  set: SessionSet,
  get: SessionGet,
  changes: readonly { id: string; column: string; value: string | null }[],
): void {
  const asStored = dateReader(get)
  const byId = new Map<string, Record<string, string | null>>()
  for (const { id, column, value } of changes) {
    byId.set(id, { ...byId.get(id), [column]: asStored(column, value) })
  }
  set(({ pendingEditsByTab }) => ({
    pendingEditsByTab: new Map(
      [...pendingEditsByTab].map(([tabId, edits]) => {
        // Other tabs keep the very same array. undoRefusal compares a tab's edits with its last
        // step by identity, so a fresh but equal array would make undo refuse there.
        const isConcerned = edits.some(({ id, kind }) => kind === 'insert' && byId.has(id))
        return [tabId, isConcerned ? edits.map(withValues) : edits]
      }),
    ),
  }))

  function withValues(edit: PendingEdit): PendingEdit {
    const values = byId.get(edit.id)
    return values && isNewRow(edit) ? { ...edit, values: { ...edit.values, ...values } } : edit
  }
}

/** Discards the edits with these ids, which all belong to one tab. */
export function discardPendingEdits(set: SessionSet, editIds: readonly string[]): void {
  const ids = new Set(editIds)
  set(({ pendingEditsByTab, pendingEditsErrors }) => {
    // Only the first tab that holds one of the ids is changed, which is why the ids must not be
    // mixed from several tabs.
    const holder = [...pendingEditsByTab].find(([, edits]) => edits.some(({ id }) => ids.has(id)))
    if (!holder) return {}
    const [tabId, edits] = holder
    const kept = edits.filter(({ id }) => !ids.has(id))
    return {
      pendingEditsByTab: withTabEdits(pendingEditsByTab, tabId, kept),
      pendingEditsErrors: errorsElsewhere(pendingEditsErrors, tabId),
    }
  })
}

/**
 * Empties the tab's list of edits and ends its review. The list is set after the spread, so it
 * wins over whatever the spread brings.
 */
export function revertPendingEdits(
  set: SessionSet,
  get: SessionGet,
  tabId = activeTab(get())?.id ?? '',
): void {
  set((session) => ({
    ...withoutReview(tabId)(session),
    pendingEditsByTab: withTabEdits(session.pendingEditsByTab, tabId, []),
  }))
}

/**
 * Works out what typing into a cell means and changes only `staged`; the caller must store it. The
 * order of the checks decides the outcome: a missing cell comes first, then a column set by the
 * server, and a deletion last, since finding it needs the row's key.
 */
function applyCellEdit(
  staged: Staged,
  target: EditTarget,
  { rowIndex, columnIndex, value: typed, seen }: CellChange,
  { connectionGen, beingSaved }: ReturnType<typeof stagingOf>,
): Outcome {
  const { tabId, schema, table } = target
  const column = target.columns[columnIndex]
  const loadedRow = target.rows[rowIndex]
  if (!column || !loadedRow || target.deletedRows.has(rowIndex)) return 'missing'
  if (target.setByServer.has(column.name)) return 'set-by-server'
  const value = target.asStored(column.name, typed)
  // The key and the old value come from the row that the caller saw, if it passes one. A loaded
  // row must still exist at that index.
  const row = seen ? rowAsSeen(seen, columnIndex) : loadedRow
  const pkValues = requirePk(target, row, 'edit')
  const rowKey = rowKeyOf(pkValues)
  if (staged.has(deletePlace(rowKey))) return 'deleted'
  const place = cellPlace(rowKey, column.name)
  const found = staged.get(place)
  const existing = found?.kind === 'update' ? found : undefined
  const loaded = cellToText(row[columnIndex])
  // The first edit fixes the old value. With 'Ann' loaded, typing 'first' and then 'second' keeps
  // 'Ann' as old value, and typing 'Ann' again removes the edit.
  const oldValue = existing ? existing.oldValue : loaded
  const oldType = existing?.oldType ?? column.dataTypeName
  // An edit that is being saved stays even if the loaded value is typed again: after the commit, that is a change.
  const isBeingSaved = existing && beingSaved.has(existing.id)
  if (!isBeingSaved && isNoopEdit(oldValue, value, oldType)) {
    staged.delete(place)
    return 'unchanged'
  }
  const noEquality = existing ? existing.oldNoEquality : column.noEquality
  // Both come from the same edit as the old value, so that all three describe the same reading of
  // the row.
  const { originalRow, reading } = existing ?? {
    originalRow: wholeRow(target.columns, row),
    reading: readingOf(row),
  }
  // Written out, because thousands of cells may be pasted at once and spreading is slow.
  staged.set(place, {
    id: existing?.id ?? freshId(),
    tabId,
    schema,
    table,
    kind: 'update',
    pkValues,
    rowKey,
    column: column.name,
    oldValue,
    oldType,
    newValue: value,
    connectionGen,
    ...(noEquality && { oldNoEquality: true }),
    ...(existing?.unguarded && { unguarded: true }),
    ...(originalRow && { originalRow }),
    ...(reading && { reading }),
  })
  return 'queued'
}

function stagingOf(get: SessionGet) {
  const { connectionGen, commitInFlightIds } = get()
  return { connectionGen, beingSaved: new Set(commitInFlightIds) }
}

/**
 * A new map on each call, so nothing reaches the session before store. Replacing an edit keeps its
 * position in the order; removing it and staging it again moves it to the end.
 */
function stagedOf(get: SessionGet, tabId: string): Staged {
  return new Map(editsOf(get().pendingEditsByTab, tabId).map((edit) => [placeOf(edit), edit]))
}

/** Puts discarded edits back. Where something else has been staged meanwhile, that stays. */
export function withReturned(
  present: readonly PendingEdit[],
  returned: readonly PendingEdit[],
): PendingEdit[] {
  const places = new Set(present.map(placeOf))
  const rows = new Set(present.flatMap((edit) => (isNewRow(edit) ? [] : [edit.rowKey])))
  const kept = returned.filter((edit) => {
    // A deletion that came back would discard the newer edits of the row's cells.
    const isOverruled = edit.kind === 'delete' && rows.has(edit.rowKey)
    return !places.has(placeOf(edit)) && !isOverruled
  })
  // The returned edits were staged earlier, so they go first.
  return [...kept, ...present]
}

/**
 * Must give the same strings that applyCellEdit and queueRowDeletes look up, or an edit would no
 * longer be found and replaced.
 */
function placeOf(edit: PendingEdit): string {
  if (edit.kind === 'insert') return edit.id
  return edit.kind === 'delete' ? deletePlace(edit.rowKey) : cellPlace(edit.rowKey, edit.column)
}

const deletePlace = (rowKey: string) => `delete ${rowKey}`
const cellPlace = (rowKey: string, column: string) => `cell ${rowKey} ${column}`

/**
 * Replaces the tab's whole list with the map's values in one write. The tab's errors are dropped
 * unless the caller keeps them, which only queueCellEdit does.
 */
function store(
  set: SessionSet,
  tabId: string,
  staged: Staged,
  { keepsError = false }: { keepsError?: boolean } = {},
): void {
  set(({ pendingEditsByTab, pendingEditsErrors }) => ({
    pendingEditsByTab: withTabEdits(pendingEditsByTab, tabId, [...staged.values()]),
    ...(!keepsError && { pendingEditsErrors: errorsElsewhere(pendingEditsErrors, tabId) }),
  }))
}
