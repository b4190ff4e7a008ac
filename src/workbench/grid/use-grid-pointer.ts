// The mouse on the cells. The rows are drawn and dropped while it moves, so one listener serves them all.

import { useEffect, useRef, type MouseEvent, type PointerEvent } from 'react'
import { useSession } from '../store/use-session'
import type { GridModel } from './grid-model'
import { isInRange, positionOf, type GridCell } from './selection-range'

export function useGridPointer(grid: GridModel, setRangeEnd: (cell: GridCell | null) => void) {
  const isDragging = useRef(false)
  useEffect(() => {
    const stop = () => (isDragging.current = false)
    window.addEventListener('pointerup', stop)
    window.addEventListener('pointercancel', stop)
    return () => {
      window.removeEventListener('pointerup', stop)
      window.removeEventListener('pointercancel', stop)
    }
  }, [])
  const { anchor, range, columns, rows, select, run } = grid

  return {
    onPointerDown(event: PointerEvent) {
      const cell = event.button === 0 ? cellAt(event.target) : undefined
      if (!cell) return
      if (event.altKey && run('peekForeignRow', cell)) {
        select(cell)
        return
      }
      if (event.shiftKey && anchor) {
        select(cell, { extend: true })
        return
      }
      isDragging.current = true
      select(cell)
    },
    onPointerOver(event: PointerEvent) {
      if (!isDragging.current || event.buttons !== 1) return
      const cell = cellAt(event.target)
      if (!cell) return
      const isAnchor = cell.row === anchor?.row && cell.col === anchor.col
      setRangeEnd(isAnchor ? null : cell)
    },
    onContextMenu(event: MouseEvent) {
      const cell = cellAt(event.target)
      if (!cell) return
      event.preventDefault()
      if (!range || !isInRange(range, cell.row, positionOf(columns, cell.col))) select(cell)
      const grid = elementOf(event.target)?.closest<HTMLElement>('[role="grid"]')
      grid?.focus({ preventScroll: true })
      run('openMenu', cell, { at: { x: event.clientX, y: event.clientY } })
    },
    onDoubleClick(event: MouseEvent) {
      const cell = cellAt(event.target)
      if (cell && !run('editCell', cell)) run('viewValue', cell)
    },
    onClick(event: MouseEvent) {
      const check = elementOf(event.target)?.closest<HTMLElement>('[data-check]')
      const row = check ? rows[Number(check.dataset.check)] : undefined
      if (row) useSession.getState().toggleRowSelected(row.originalIndex)
    },
  }
}

/** Undefined on what stands in a cell and has a use of its own. */
function cellAt(target: EventTarget): GridCell | undefined {
  const element = elementOf(target)
  const cell = element?.closest('[role="gridcell"]')
  if (!cell || element?.closest('button, input, textarea, select')) return undefined
  const [row, col] = cell.id.split('-').slice(-2).map(Number)
  return row === undefined || col === undefined ? undefined : { row, col }
}

function elementOf(target: EventTarget): Element | undefined {
  return target instanceof Element ? target : undefined
}
