import {
  useEffect,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent,
  type ReactNode,
} from 'react'
import { computeRowWindow, ROW_HEIGHT_PX } from '../grid/row-window'
import { cn } from './cn'
import { NullText } from './null-text'

const HEADER_PX = 26
const NUMBERS_PX = 44

export interface DataTableColumn<Row> {
  key: string
  label: ReactNode
  title?: string
  width?: number
  align?: 'left' | 'right'
  sans?: boolean // words of ours rather than the server's
  render: (row: Row, index: number) => ReactNode // null and undefined show as NULL
  titleOf?: (row: Row) => string | undefined
}

export interface DataTableProps<Row> {
  columns: readonly DataTableColumn<Row>[]
  rows: readonly Row[] // in the order shown
  rowKey: (row: Row, index: number) => string | number
  selectedIndex?: number | null
  onSelect?: (row: Row, index: number) => void // makes rows selectable, with the keyboard too
  onActivate?: (row: Row, index: number) => void // double click, or Enter on the selected row
  rowNumbers?: boolean
  rowNumberOffset?: number // the index of the first row of a page
  empty?: ReactNode
  stripeFill?: boolean // stripes go on below the last row
  /** Columns never grow with what they hold: wide tables open far sooner. One without a width takes the rest. */
  fixedWidths?: boolean
  ariaLabel?: string
  className?: string
}

/** A list of records that is no query result, of any length. It fills the room it is given. */
export function DataTable<Row>({
  columns,
  rows,
  rowKey,
  selectedIndex = null,
  onSelect,
  onActivate,
  rowNumbers = true,
  rowNumberOffset = 0,
  empty = 'No rows',
  stripeFill = true,
  fixedWidths = false,
  ariaLabel,
  className,
}: DataTableProps<Row>) {
  const area = useRef<HTMLDivElement>(null)
  const idBase = useId()
  const { scrollTop, viewportHeight } = useScrolledPart(area)
  const { start, end, topPadPx, bottomPadPx } = useMemo(
    () => computeRowWindow(rows.length, scrollTop - HEADER_PX, viewportHeight),
    [rows.length, scrollTop, viewportHeight],
  )
  useSelectionInView(area, selectedIndex)

  const selectable = onSelect !== undefined
  const selected = selectedIndex === null ? undefined : rows[selectedIndex]
  const columnCount = columns.length + (rowNumbers ? 1 : 0)
  const selectedIsDrawn = selectedIndex !== null && selectedIndex >= start && selectedIndex < end

  function moveSelection(event: KeyboardEvent<HTMLDivElement>) {
    // Keys typed into a control inside a cell are its own.
    if (!onSelect || rows.length === 0 || event.target !== event.currentTarget) return
    if (event.key === 'Enter') {
      if (!onActivate || selectedIndex === null || selected === undefined) return
      event.preventDefault()
      onActivate(selected, selectedIndex)
      return
    }
    const next = nextSelection(event.key, selectedIndex ?? -1, rows.length, event.currentTarget)
    const row = next === undefined ? undefined : rows[next]
    if (next === undefined || row === undefined) return
    event.preventDefault()
    onSelect(row, next)
  }

  return (
    <div
      ref={area}
      role={selectable ? 'grid' : 'table'}
      tabIndex={selectable ? 0 : undefined}
      aria-label={ariaLabel}
      aria-rowcount={rows.length + 1}
      aria-colcount={columnCount}
      aria-activedescendant={
        selectable && selectedIsDrawn ? `${idBase}-r${selectedIndex}` : undefined
      }
      onKeyDown={selectable ? moveSelection : undefined}
      className={cn(
        'min-h-0 flex-1 overflow-auto bg-background outline-none',
        'focus-visible:outline-1 focus-visible:-outline-offset-1 focus-visible:outline-accent focus-visible:outline-solid',
        stripeFill &&
          rows.length > 0 &&
          'bg-[linear-gradient(var(--row-a)_50%,var(--row-b)_0)] bg-size-[100%_48px] bg-local bg-position-[0_26px]',
        className,
      )}
    >
      <table
        role="presentation"
        style={fixedWidths ? { width: sumOfWidths(columns, rowNumbers) } : undefined}
        className={cn(
          'min-w-full border-separate border-spacing-0',
          fixedWidths ? 'table-fixed' : 'w-max',
        )}
      >
        <thead role="rowgroup">
          <tr role="row" aria-rowindex={1}>
            {rowNumbers && (
              <th
                role="columnheader"
                aria-label="Row number"
                className={cn(
                  headerCell,
                  'left-0 z-20 w-11 min-w-11 px-0 text-center font-normal text-fg-3',
                )}
              >
                #
              </th>
            )}
            {columns.map(({ key, label, title, width, align }) => (
              <th
                key={key}
                role="columnheader"
                title={title}
                style={width === undefined ? undefined : { width, minWidth: width }}
                className={cn(headerCell, align === 'right' ? 'text-right' : 'text-left')}
              >
                {label}
              </th>
            ))}
          </tr>
        </thead>
        <tbody role="rowgroup">
          <Spacer height={topPadPx} columns={columnCount} />
          {rows.slice(start, end).map((row, offset) => {
            const index = start + offset
            const isSelected = index === selectedIndex
            return (
              <tr
                key={rowKey(row, index)}
                id={`${idBase}-r${index}`}
                role="row"
                aria-rowindex={index + 2}
                aria-selected={selectable ? isSelected : undefined}
                onClick={onSelect && (() => onSelect(row, index))}
                onDoubleClick={onActivate && (() => onActivate(row, index))}
                className={cn(
                  isSelected
                    ? 'bg-(--row-selected)'
                    : index % 2 === 0
                      ? 'bg-(--row-a)'
                      : 'bg-(--row-b)',
                )}
              >
                {rowNumbers && (
                  <td
                    role="rowheader"
                    className={cn(
                      'sticky left-0 z-10 h-6 border-r border-line-soft bg-inherit pr-2 pl-1 text-right text-11 tabular-nums',
                      isSelected ? 'text-fg' : 'text-fg-3',
                    )}
                  >
                    {(rowNumberOffset + index + 1).toLocaleString()}
                  </td>
                )}
                {columns.map(({ key, align, sans, render, titleOf }, position) => (
                  <td
                    key={key}
                    role={selectable ? 'gridcell' : 'cell'}
                    title={titleOf?.(row)}
                    className={cn(
                      'h-6 max-w-130 truncate border-r border-line-soft px-2 text-13/6',
                      sans ? 'font-sans' : 'font-mono',
                      align === 'right' && 'text-right tabular-nums',
                      isSelected &&
                        !rowNumbers &&
                        position === 0 &&
                        'shadow-[inset_2px_0_var(--accent)]',
                    )}
                  >
                    {render(row, index) ?? <NullText />}
                  </td>
                ))}
              </tr>
            )
          })}
          <Spacer height={bottomPadPx} columns={columnCount} />
        </tbody>
      </table>
      {rows.length === 0 && (
        <div className="sticky left-0 px-4 py-6 text-center text-fg-2">{empty}</div>
      )}
    </div>
  )
}

function sumOfWidths(columns: readonly { width?: number }[], rowNumbers: boolean): number {
  return columns.reduce((sum, { width = 0 }) => sum + width, rowNumbers ? NUMBERS_PX : 0)
}

const headerCell =
  'sticky top-0 z-10 h-6.5 truncate border-r border-b border-r-line-soft border-b-line bg-surface px-2 text-12 font-semibold'

/** Stands in for the rows above or below that are not drawn. */
function Spacer({ height, columns }: { height: number; columns: number }) {
  if (height === 0) return null
  return (
    <tr aria-hidden>
      <td colSpan={columns} style={{ height }} className="p-0" />
    </tr>
  )
}

function nextSelection(key: string, current: number, count: number, area: HTMLElement) {
  const page = Math.max(1, Math.floor(area.clientHeight / ROW_HEIGHT_PX) - 1)
  switch (key) {
    case 'ArrowDown':
      return Math.min(count - 1, current + 1)
    case 'ArrowUp':
      return Math.max(0, current - 1)
    case 'PageDown':
      return Math.min(count - 1, current + page)
    case 'PageUp':
      return Math.max(0, current - page)
    case 'Home':
      return 0
    case 'End':
      return count - 1
    default:
      return undefined
  }
}

function useScrolledPart(area: React.RefObject<HTMLDivElement | null>) {
  const [scrollTop, setScrollTop] = useState(0)
  const [viewportHeight, setViewportHeight] = useState(400)
  useLayoutEffect(() => {
    const element = area.current
    if (!element) return
    const measure = () => {
      if (element.clientHeight > 0) setViewportHeight(element.clientHeight)
    }
    const scrolled = () => setScrollTop(element.scrollTop)
    const sizes = new ResizeObserver(measure)
    measure()
    sizes.observe(element)
    element.addEventListener('scroll', scrolled, { passive: true })
    return () => {
      sizes.disconnect()
      element.removeEventListener('scroll', scrolled)
    }
  }, [area])
  return { scrollTop, viewportHeight }
}

function useSelectionInView(area: React.RefObject<HTMLDivElement | null>, index: number | null) {
  useEffect(() => {
    const element = area.current
    if (!element || index === null) return
    const top = HEADER_PX + index * ROW_HEIGHT_PX
    const bottom = top + ROW_HEIGHT_PX
    if (top < element.scrollTop + HEADER_PX) element.scrollTop = top - HEADER_PX
    else if (bottom > element.scrollTop + element.clientHeight) {
      element.scrollTop = bottom - element.clientHeight
    }
  }, [area, index])
}
