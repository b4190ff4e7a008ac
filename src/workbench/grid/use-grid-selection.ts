// The selected cell, which belongs to the tab, and the block that reaches from it to a second one.

import { useCallback, useMemo, useState } from 'react'
import type { QueryResult } from '../../shared/results/query-result'
import { useSession } from '../store/use-session'
import type { WorkbenchTab } from '../store/tabs/workbench-tab'
import type { GridModel } from './grid-model'
import { rangeBetween, type GridCell, type SelectionRange } from './selection-range'
import type { VisibleColumn } from './visible-columns'

export interface GridSelection {
  readonly anchor: GridCell | null
  readonly rangeEnd: GridCell | null
  readonly range: SelectionRange | null
  readonly select: GridModel['select']
  readonly setRangeEnd: (cell: GridCell | null) => void
  /** Selects all cells. The selected cell stays the one that typing changes. */
  readonly selectAll: () => void
}

export function useGridSelection(
  { selectedCell: anchor }: WorkbenchTab,
  result: QueryResult,
  columns: readonly VisibleColumn[],
  rowCount: number,
): GridSelection {
  // Stored with its result, so that other rows begin without a selected block.
  const [end, setEnd] = useState<{ result: QueryResult; cell: GridCell | 'all' } | null>(null)
  const shownEnd = anchor && end?.result === result ? end.cell : null
  const rangeEnd = shownEnd === 'all' ? null : shownEnd
  const range = useMemo(
    () =>
      shownEnd === 'all'
        ? { r0: 0, r1: rowCount - 1, p0: 0, p1: columns.length - 1 }
        : rangeBetween(anchor, shownEnd, columns),
    [anchor, shownEnd, columns, rowCount],
  )

  const setRangeEnd = useCallback(
    (cell: GridCell | null) => setEnd(cell && { result, cell }),
    [result],
  )
  const selectAll = useCallback(() => {
    const first = columns[0]
    if (!first) return
    if (!anchor) useSession.getState().setSelectedCell({ row: 0, col: first.originalIndex })
    setEnd({ result, cell: 'all' })
  }, [anchor, columns, result])
  const select = useCallback<GridModel['select']>(
    (cell, { extend = false } = {}) => {
      if (extend && cell && anchor) {
        setEnd({ result, cell })
        return
      }
      setEnd(null)
      if (cell?.row !== anchor?.row || cell?.col !== anchor?.col) {
        useSession.getState().setSelectedCell(cell)
      }
    },
    [anchor, result],
  )
  return { anchor, rangeEnd, range, select, setRangeEnd, selectAll }
}
