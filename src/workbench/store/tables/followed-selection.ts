// The selected cell and the ticked rows after a table was read anew: they follow their rows by key. What has gone
// is no longer selected, and nothing takes its place.

import type { QueryResult } from '../../../shared/results/query-result'
import type { WorkbenchTab } from '../session/workbench-tab'
import { rowKeys } from './row-keys'

type Selection = Pick<WorkbenchTab, 'selectedCell' | 'selectedRows'>

export function followedSelection(
  { selectedCell, selectedRows, queryResult: before }: WorkbenchTab,
  now: QueryResult,
  pkNames: readonly string[],
): Selection {
  const none = { selectedCell: null, selectedRows: new Set<number>() }
  if (!before || (!selectedCell && selectedRows.size === 0)) return none
  const keys = rowKeys(before, pkNames)
  const placeOf = new Map(rowKeys(now, pkNames).map((key, index) => [key, index]))
  const follow = (index: number) => {
    // Staged new rows come after the loaded ones.
    if (index >= before.rows.length) return index - before.rows.length + now.rows.length
    const key = keys[index]
    return key === undefined ? undefined : placeOf.get(key)
  }

  const ticked = [...selectedRows].map(follow).filter((index) => index !== undefined)
  // Without the ticked rows, "Delete" would mean the row of the cell.
  if (selectedRows.size > 0 && ticked.length === 0) return none
  const row = selectedCell ? follow(selectedCell.row) : undefined
  const name = selectedCell && before.columns[selectedCell.col]?.name
  const col = now.columns.findIndex((column) => column.name === name)
  return {
    selectedCell: row === undefined || col < 0 ? null : { row, col },
    selectedRows: new Set(ticked),
  }
}
