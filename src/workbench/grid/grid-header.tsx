import { memo, useRef, type PointerEvent } from 'react'
import { useSession } from '../store/use-session'
import type { WorkbenchTab } from '../store/session/workbench-tab'
import { cn } from '../ui/cn'
import { ResizeIndicator } from '../ui/resize-indicator'
import type { DrawnColumn } from './column-window'
import type { GridModel } from './grid-model'
import { ColumnHeaderMenu } from './menus/column-header-menu'
import { SelectAllCheckbox } from './select-all-checkbox'
import { MIN_COLUMN_PX } from './visible-columns'

export interface GridHeaderProps {
  readonly grid: GridModel
  readonly columns: readonly DrawnColumn[]
  readonly onFit: (column: DrawnColumn) => void
}

export const GridHeader = memo(function GridHeader({ grid, columns, onFit }: GridHeaderProps) {
  return (
    <div role="rowgroup" className="sticky top-0 z-20 h-6.5 min-w-full bg-surface">
      <div role="row" aria-rowindex={1} className="flex h-full border-b border-line">
        <SelectAllCheckbox rows={grid.rows} selected={grid.tab.selectedRows} />
        {columns.map((column) => (
          <HeaderCell key={column.originalIndex} grid={grid} column={column} onFit={onFit} />
        ))}
      </div>
    </div>
  )
})

function HeaderCell({
  grid,
  column,
  onFit,
}: {
  grid: GridModel
  column: DrawnColumn
  onFit: GridHeaderProps['onFit']
}) {
  const { col, originalIndex, position, width, gap, pinnedAt } = column
  const direction = sortDirection(grid.tab, col.name, originalIndex)
  const pinned = pinnedAt === undefined ? '' : ' · pinned'
  return (
    <div
      role="columnheader"
      aria-label={col.name || '?column?'} // without the names of its buttons
      aria-colindex={position + 2}
      aria-sort={direction && (direction === 'asc' ? 'ascending' : 'descending')}
      title={`${col.name || '?column?'} — ${col.dataTypeName}${pinned}`}
      style={{ width, marginLeft: gap || undefined, left: pinnedAt }}
      onClick={() => useSession.getState().setSort(originalIndex)}
      onContextMenu={(event) => {
        event.preventDefault()
        // A right click opens the column's menu at its button, not at the pointer.
        event.currentTarget.querySelector<HTMLElement>('[aria-haspopup]')?.click()
      }}
      className={cn(
        'group relative flex shrink-0 items-center justify-center gap-1 border-r border-line-soft bg-surface px-2 text-12 font-semibold',
        pinnedAt !== undefined && 'sticky z-1 border-line',
      )}
    >
      {/* The name stays in view while any part of a wide column does. */}
      <span className={cn('sticky right-3 left-13 min-w-0 truncate', !col.name && 'text-fg-3')}>
        {col.name || '?column?'}
      </span>
      {direction && <span aria-hidden>{direction === 'asc' ? '↑' : '↓'}</span>}
      <ColumnHeaderMenu grid={grid} column={column} onFit={() => onFit(column)} />
      <ColumnResizer column={column} onFit={onFit} />
    </div>
  )
}

function ColumnResizer({
  column,
  onFit,
}: {
  column: DrawnColumn
  onFit: GridHeaderProps['onFit']
}) {
  const drag = useRef<{ from: number; width: number } | null>(null)

  function start(event: PointerEvent<HTMLDivElement>) {
    if (event.button !== 0) return
    event.preventDefault()
    drag.current = { from: event.clientX, width: column.width }
    event.currentTarget.setPointerCapture(event.pointerId)
    document.documentElement.style.cursor = 'col-resize'
  }

  function move(event: PointerEvent) {
    if (!drag.current) return
    const width = drag.current.width + event.clientX - drag.current.from
    useSession.getState().setColumnWidth(column.originalIndex, Math.max(MIN_COLUMN_PX, width))
  }

  function end() {
    drag.current = null
    document.documentElement.style.cursor = ''
  }

  return (
    <div
      role="separator"
      aria-label={`Resize ${column.col.name}`}
      aria-orientation="vertical"
      title="Drag to resize · double-click to fit"
      onPointerDown={start}
      onPointerMove={move}
      onLostPointerCapture={end}
      onClick={(event) => event.stopPropagation()}
      onDoubleClick={() => onFit(column)}
      className="absolute inset-y-0 -right-1.25 z-1 w-2.25 cursor-col-resize touch-none"
    >
      <ResizeIndicator orientation="vertical" />
    </div>
  )
}

function sortDirection(
  { kind, tableSort, sortColumn }: WorkbenchTab,
  name: string,
  index: number,
): 'asc' | 'desc' | undefined {
  if (kind === 'table') return tableSort.find(({ column }) => column === name)?.direction
  return sortColumn?.index === index ? sortColumn.direction : undefined
}
