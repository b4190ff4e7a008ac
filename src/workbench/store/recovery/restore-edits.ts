// Puts the staged edits of a journal back into the tabs that were made from it. A tab that could not be made
// again is replaced by one for the edited table, so that no edit is lost with it.

import type { RecoveredEdit, RecoveryJournal } from '../../../shared/recovery/recovery-journal'
import {
  isNewRow,
  rowIdOf,
  type ChangedCell,
  type ColumnValue,
  type ExistingRowEdit,
  type PendingEdit,
} from '../session/pending-edit'
import { rowKeyOf } from '../tables/row-key-of'
import { isValidPersistedTab } from '../tabs/persisted-tab-strip'
import { createTableTab, freshId, type WorkbenchTab } from '../session/workbench-tab'

export interface RestoredEdits {
  readonly byTab: ReadonlyMap<string, readonly PendingEdit[]>
  readonly newTabs: readonly WorkbenchTab[]
}

/** `tabs` are those made from the journal's readable entries, in their order. */
export function restoreEdits(
  { strip, edits }: RecoveryJournal,
  tabs: readonly WorkbenchTab[],
  connectionGen: number,
  pageSize: number,
): RestoredEdits {
  const readable = [...strip.tabs.keys()].filter((index) => isValidPersistedTab(strip.tabs[index]))
  const tabIds = new Map(readable.map((index, position) => [index, tabs[position]?.id]))
  const newTabs = new Map<string, WorkbenchTab>()
  const byTab = new Map<string, PendingEdit[]>()

  function newTabFor({ schema, table }: RecoveredEdit): string {
    const key = JSON.stringify([schema, table])
    const tab = newTabs.get(key) ?? createTableTab(pageSize, schema, table)
    newTabs.set(key, tab)
    return tab.id
  }

  /** Only the first edit of a row was written with the row as it was loaded. */
  const loadedRows = new Map<string, ChangedCell['originalRow']>()
  function withLoadedRow(edit: ExistingRowEdit): ExistingRowEdit {
    const place = JSON.stringify([edit.tabId, rowIdOf(edit)])
    const originalRow = edit.originalRow ?? loadedRows.get(place)
    loadedRows.set(place, originalRow)
    return originalRow ? { ...edit, originalRow } : edit
  }

  for (const edit of edits) {
    const tabId = tabIds.get(edit.tabIndex) ?? newTabFor(edit)
    const restored = byTab.get(tabId) ?? []
    const staged = fromRecoveredEdit(edit, tabId, connectionGen)
    restored.push(isNewRow(staged) ? staged : withLoadedRow(staged))
    byTab.set(tabId, restored)
  }
  return { byTab, newTabs: [...newTabs.values()] }
}

function fromRecoveredEdit(edit: RecoveredEdit, tabId: string, connectionGen: number): PendingEdit {
  const { kind, schema, table, pkValues, column, oldValue, newValue } = edit
  const { oldType, oldNoEquality, values = {}, copied, maybeCommitted } = edit
  const staged = {
    id: freshId(),
    tabId,
    schema,
    table,
    connectionGen,
    ...(maybeCommitted && { maybeCommitted: true as const }),
  }
  if (kind === 'insert') return { ...staged, kind, values, ...(copied && { copied }) }
  const row = { pkValues, rowKey: rowKeyOf(pkValues) }
  const originalRow = edit.originalRow?.map(
    ({ column, value, type = '', noEquality }): ColumnValue => ({
      column,
      value,
      type,
      ...(noEquality && { noEquality: true }),
    }),
  )
  if (kind === 'delete') return { ...staged, kind, ...row, originalRow: originalRow ?? [] }
  return {
    ...staged,
    kind,
    ...row,
    column,
    oldValue,
    newValue,
    ...(oldType && { oldType }),
    ...(oldNoEquality && { oldNoEquality: true }),
    ...(originalRow && { originalRow }),
  }
}
