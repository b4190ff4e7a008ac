// Ctrl+A selects the rows of a page, and sorting takes all of them. So whoever copies or adds up a whole page reads how
// many of how many rows that were.

import { flushSync } from 'react-dom'
import { useSession } from '../store/use-session'
import { useUpdateToasts } from '../store/use-update-toasts'
import { isThere, pageOfResult } from './display-rows'
import type { GridModel } from './grid-model'
import { rowSpan } from './row-span'
import { sortRowsWithIndex } from './sort-rows'

/** How many rows there are if these are all of a page, and others exist. "many" where nobody has counted them. */
export function rowsOfAllPages({ tab, rows }: GridModel, taken: number): string | undefined {
  const { isPaged, total } = rowSpan(tab)
  const isPart = isPaged && taken > 0 && taken === rows.filter(isThere).length
  return isPart ? (total?.toLocaleString() ?? 'many') : undefined
}

const TOAST = 'copied-page'
const OFFERED_MS = 20_000

/** Says after a copy that there are more rows, with one press that takes them all. */
export function tellOfOtherPages(
  grid: GridModel,
  taken: number,
  copy: (grid: GridModel) => void,
): void {
  const { push, dismiss } = useUpdateToasts.getState()
  const total = rowsOfAllPages(grid, taken)
  if (total === undefined) return dismiss(TOAST)
  const isTable = grid.tab.kind === 'table'
  const exportTable = () => {
    dismiss(TOAST)
    // The export is offered below the rows, which may be out of sight by now.
    flushSync(() => {
      useSession.getState().setActiveTab(grid.tab.id)
      useSession.setState({ canvasMode: 'database' })
    })
    window.dispatchEvent(new CustomEvent('ketrel:choose-export', { detail: grid.tab.id }))
  }
  const copyAll = () => {
    copy(withAllRows(grid))
    push({ id: TOAST, tone: 'info', title: `All ${total} loaded rows copied`, actions: [] }, 5_000)
  }
  push(
    {
      id: TOAST,
      tone: 'info',
      title: `${taken.toLocaleString()} of ${total} rows copied`,
      detail: 'These are the rows of this page.',
      actions: [
        isTable
          ? { label: 'Export…', run: exportTable }
          : { label: `Copy all ${total}`, run: copyAll },
      ],
    },
    OFFERED_MS,
  )
}

/** The grid of a SQL result as if all its rows were on one page, with the same columns selected. */
function withAllRows(grid: GridModel): GridModel {
  const { tab, result, columns, range } = grid
  const { sortColumn } = tab
  const sorted = sortColumn
    ? sortRowsWithIndex(result.rows, sortColumn, result.columns[sortColumn.index]?.dataTypeName)
    : undefined
  const rows = pageOfResult(result.rows, sorted, 0, result.rows.length)
  const { p0, p1 } = range ?? { p0: 0, p1: columns.length - 1 }
  return { ...grid, rows, range: { r0: 0, r1: rows.length - 1, p0, p1 } }
}
