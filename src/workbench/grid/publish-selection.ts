// What the rest of the window learns of the selection: the row under the cursor for the details panel, and
// figures about the selected block for the footer.

import { useEffect } from 'react'
import { computeColumnStats } from './selection-stats'
import { useWorkbench } from '../store/use-workbench'
import { isThere } from './display-rows'
import type { GridModel } from './grid-model'
import { rowsOfAllPages } from './other-pages'

const STATS_DELAY_MS = 120 // a drag passes many cells

export function usePublishedRow({ tab, result, rows, anchor, masking }: GridModel): void {
  const { id: tabId, page, pageSize } = tab
  useEffect(() => {
    const shown = anchor ? rows[anchor.row] : undefined
    if (!anchor || !shown) {
      clearOwn(tabId, 'inspectedRow')
      return
    }
    useWorkbench.getState().setInspectedRow({
      tabId,
      rowNumber: page * pageSize + anchor.row + 1,
      columnIndex: anchor.col,
      columns: result.columns,
      row: shown.row,
      resultRowIndex: shown.originalIndex,
      copiedColumns: shown.copiedCols,
      ...(masking.active && {
        maskedColumns: new Map([...masking.masked].map(([col, { kind }]) => [col, kind])),
      }),
    })
  }, [tabId, page, pageSize, result, rows, anchor, masking])
  useEffect(() => () => clearOwn(tabId, 'inspectedRow'), [tabId])
}

export function usePublishedStats(grid: GridModel): void {
  const { tab, rows, columns, range, shownTextAt } = grid
  const tabId = tab.id
  const onPage = rows.filter(isThere).length
  const all = rowsOfAllPages(grid, onPage)
  useEffect(() => {
    if (!range) {
      clearOwn(tabId, 'selectionStats')
      return
    }
    const timer = setTimeout(() => {
      const lastRow = Math.min(range.r1, rows.length - 1)
      const count = rows.slice(range.r0, lastRow + 1).filter(isThere).length
      const selected = columns.slice(range.p0, range.p1 + 1).map(({ col, originalIndex }) => ({
        col: originalIndex,
        name: col.name,
        typeName: col.dataTypeName,
      }))
      useWorkbench.getState().setSelectionStats({
        tabId,
        rows: count,
        ofRows: count === onPage ? all : undefined,
        cells: count * selected.length,
        stats: computeColumnStats(selected, range.r0, lastRow, (row, col) =>
          rows[row] && isThere(rows[row]) ? shownTextAt(row, col) : undefined,
        ),
      })
    }, STATS_DELAY_MS)
    return () => clearTimeout(timer)
  }, [tabId, rows, onPage, all, columns, range, shownTextAt])
  useEffect(() => () => clearOwn(tabId, 'selectionStats'), [tabId])
}

/** Removes what this tab has published. In a split window, the other grid's row and figures stay. */
function clearOwn(tabId: string, field: 'inspectedRow' | 'selectionStats'): void {
  if (useWorkbench.getState()[field]?.tabId === tabId) useWorkbench.setState({ [field]: null })
}
