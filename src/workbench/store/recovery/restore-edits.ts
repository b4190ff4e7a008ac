// Puts the staged edits of a journal back into the tabs that were made from it. A tab that could not be made
// again is replaced by one for the edited table, so that no edit is lost with it.

import type { RecoveredEdit, RecoveryJournal } from '../../../shared/recovery/recovery-journal'
import type { PendingEdit } from '../edits/pending-edit'
import { rowKeyOf } from '../edits/row-key-of'
import { isValidPersistedTab } from '../tabs/persisted-tab-strip'
import { createTableTab, freshId, type WorkbenchTab } from '../tabs/workbench-tab'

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

  for (const edit of edits) {
    const tabId = tabIds.get(edit.tabIndex) ?? newTabFor(edit)
    const restored = byTab.get(tabId) ?? []
    restored.push(fromRecoveredEdit(edit, tabId, connectionGen))
    byTab.set(tabId, restored)
  }
  return { byTab, newTabs: [...newTabs.values()] }
}

function fromRecoveredEdit(edit: RecoveredEdit, tabId: string, connectionGen: number): PendingEdit {
  const { kind, schema, table, pkValues, column, oldValue, newValue } = edit
  const { oldType, oldNoEquality, originalRow, values, copied, maybeCommitted } = edit
  return {
    ...{ id: freshId(), tabId, schema, table, kind, pkValues, column, oldValue, newValue },
    ...{ connectionGen, rowIndex: -1, columnIndex: -1 },
    ...(kind !== 'insert' && { rowKey: rowKeyOf(pkValues) }),
    ...(oldType && { oldType }),
    ...(oldNoEquality && { oldNoEquality: true as const }),
    ...(originalRow && {
      originalRow: originalRow.map(({ column, value, type = '', noEquality }) => ({
        ...{ column, value, type },
        ...(noEquality && { noEquality: true as const }),
      })),
    }),
    ...(values && { values }),
    ...(copied && { copied }),
    ...(maybeCommitted && { maybeCommitted: true as const }),
  }
}
