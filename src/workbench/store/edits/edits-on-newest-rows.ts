// A row that was just saved shows what the user typed until its page is read again. What is staged on it before
// that has nothing to compare, so it gets the values to compare from the page that then arrives. A row that is
// not on that page, because the user or the row has gone elsewhere, is read by itself.

import type { QueryResult, Row } from '../../../shared/results/query-result'
import type { SessionGet, SessionSet } from '../session'
import { editsOf, withTabEdits } from './edits-by-tab'
import { isNewRow, type ColumnValue, type ExistingRowEdit, type PendingEdit } from './pending-edit'
import { readCurrentRow } from './read-current-row'
import { pkValuesFromRow, rowKeyOf } from './row-key-of'
import { wholeRow } from './whole-row'

export function editsOnNewestRows(
  edits: readonly PendingEdit[],
  { columns, rows }: Pick<QueryResult, 'columns' | 'rows'>,
  pkNames: readonly string[],
): readonly PendingEdit[] {
  if (!edits.some(awaitsRow)) return edits
  const byKey = new Map<string, Row>()
  for (const row of rows) {
    const key = pkValuesFromRow(columns, row, pkNames)
    if (key) byKey.set(rowKeyOf(key), row)
  }
  return edits.map((edit) => {
    if (!awaitsRow(edit)) return edit
    const row = byKey.get(edit.rowKey)
    return row ? onRow(edit, wholeRow(columns, row)) : edit
  })
}

export async function readAwaitedRows(
  set: SessionSet,
  get: SessionGet,
  tabId: string,
): Promise<void> {
  const { activeConfig } = get()
  const awaited = editsOf(get().pendingEditsByTab, tabId).filter(awaitsRow)
  for (const place of new Map(awaited.map((edit) => [edit.rowKey, edit])).values()) {
    const row = await readCurrentRow(get, place).catch(() => undefined)
    if (get().activeConfig !== activeConfig) return
    if (!row) continue // the commit then tells that it is gone
    set(({ pendingEditsByTab }) => {
      const edits = editsOf(pendingEditsByTab, tabId).map((edit) =>
        awaitsRow(edit) && edit.rowKey === place.rowKey ? onRow(edit, row) : edit,
      )
      return { pendingEditsByTab: withTabEdits(pendingEditsByTab, tabId, edits) }
    })
  }
}

function awaitsRow(edit: PendingEdit): edit is ExistingRowEdit {
  return !isNewRow(edit) && edit.awaitsRow === true
}

function onRow(edit: ExistingRowEdit, row: readonly ColumnValue[]): ExistingRowEdit {
  if (edit.kind === 'delete') {
    const { unguarded: _, awaitsRow: __, ...known } = edit
    return { ...known, originalRow: row }
  }
  const cell = row.find(({ column }) => column === edit.column)
  if (!cell) return edit
  const { unguarded: _, awaitsRow: __, oldNoEquality: ___, ...known } = edit
  return {
    ...known,
    oldType: cell.type,
    oldValue: cell.value,
    ...(edit.originalRow && { originalRow: row }),
    ...(cell.noEquality && { oldNoEquality: cell.noEquality }),
  }
}
