// Prepares the review of the rows that a commit could not save, with what the server has in them now. The grid shows
// the same, or whoever edits such a row again would be told of the same change once more. The dialog opens only if
// the user has done nothing since the commit: it would take the keys. The bar below the rows opens it later.

import { resultPatch } from '../query/tab-results'
import type { SessionGet, SessionSet } from '../session/session'
import { reloadTableTab } from '../tables/load-table-tab'
import { tablePkNames } from '../tables/table-key'
import { patchTabById } from '../tabs/patch-tab'
import type { EditBatch } from './build-edit-batch'
import { buildConflicts, type ConflictLookup, type StatementConflict } from './edit-conflicts'
import { withdrawCommit } from './commits-in-turn'
import { editsOf } from './edits-by-tab'
import { isNewRow, type EditConflictItem } from '../session/pending-edit'
import { readCurrentRow } from './read-current-row'
import { noteRead } from '../tables/reading'
import { noteSuccessor } from '../tables/row-as-seen'
import { openReview } from './resolve-edit-conflict'
import { pkValuesFromRow, rowKeyOf } from '../tables/row-key-of'

export const MAX_CONFLICT_LOOKUPS = 50

export async function reviewConflicts(
  set: SessionSet,
  get: SessionGet,
  tabId: string,
  batch: EditBatch,
  conflicts: readonly StatementConflict[],
  { handRests, othersSaved = false }: { handRests: () => boolean; othersSaved?: boolean },
): Promise<void> {
  const stagedEdits = () => editsOf(get().pendingEditsByTab, tabId)
  const byId = new Map(stagedEdits().map((edit) => [edit.id, edit]))
  const lookups = new Map<number, ConflictLookup>()
  let reads = 0
  for (const { index, reason } of conflicts) {
    const edit = byId.get(batch.editIds[index]?.[0] ?? '')
    if (reason !== 'no-match' || !edit || isNewRow(edit)) continue
    if (reads === MAX_CONFLICT_LOOKUPS) break
    reads++
    try {
      const row = await readCurrentRow(get, edit)
      lookups.set(index, row ? { row } : {})
    } catch {
      // The item says that the row could not be compared.
    }
  }
  const items = buildConflicts({ edits: stagedEdits(), batch, conflicts, lookups })
  showCurrentRows(set, get, tabId, items)
  // A review that the user is in stays. The next commit of this tab finds its conflicts again.
  const isInAnother = get().editConflictsOpen && get().editConflicts?.tabId !== tabId
  if (items.length > 0) {
    withdrawCommit(tabId) // it would only meet the same conflicts, and take the review away meanwhile
    set((session) => {
      const review = openReview(tabId, items, othersSaved)(session)
      const { pendingEditsErrors } = review
      return isInAnother ? { pendingEditsErrors } : { ...review, editConflictsOpen: handRests() }
    })
  }
  void reloadTableTab(set, get, tabId, { after: 'save' }) // others may have changed too
}

function showCurrentRows(
  set: SessionSet,
  get: SessionGet,
  tabId: string,
  items: readonly EditConflictItem[],
): void {
  const tab = get().tabs.find(({ id }) => id === tabId)
  if (tab?.kind !== 'table' || !tab.queryResult) return
  const current = new Map(
    items.flatMap(({ pkValues, theirsRow }) =>
      theirsRow
        ? [[rowKeyOf(pkValues), new Map(theirsRow.map(({ column, value }) => [column, value]))]]
        : [],
    ),
  )
  const gone = new Set(
    items.flatMap((item) => (item.kind === 'gone' ? rowKeyOf(item.pkValues) : [])),
  )
  const { columns, rows } = tab.queryResult
  const deletedRows = new Set(tab.queryResult.deletedRows)
  const pkNames = tablePkNames(get().schema, tab.tableSchema ?? '', tab.tableName ?? '')
  const shown = rows.map((row, index) => {
    const key = pkValuesFromRow(columns, row, pkNames)
    if (key && gone.has(rowKeyOf(key))) deletedRows.add(index)
    const now = key && current.get(rowKeyOf(key))
    if (!now) return row
    const cells = columns.map(({ name }, index) => (now.has(name) ? now.get(name) : row[index]))
    noteRead([cells], get().connectionGen)
    noteSuccessor(row, cells)
    return cells
  })
  patchTabById(set, tabId, resultPatch([{ ...tab.queryResult, rows: shown, deletedRows }], 0))
}
