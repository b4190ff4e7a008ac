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
}

export function useGridSelection(
  { selectedCell: anchor }: WorkbenchTab,
  result: QueryResult,
  columns: readonly VisibleColumn[],
): GridSelection {
  // Kept with its result, so that it ends with it.
  const [end, setEnd] = useState<{ result: QueryResult; cell: GridCell } | null>(null)
  const rangeEnd = anchor && end?.result === result ? end.cell : null
  const range = useMemo(() => rangeBetween(anchor, rangeEnd, columns), [anchor, rangeEnd, columns])

  const setRangeEnd = useCallback(
    (cell: GridCell | null) => setEnd(cell && { result, cell }),
    [result],
  )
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
  return { anchor, rangeEnd, range, select, setRangeEnd }
}
