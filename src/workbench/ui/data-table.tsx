import { clsx } from 'clsx'
import { memo, useEffect, useId, useMemo, useRef, type KeyboardEvent, type ReactNode } from 'react'
import { cn } from './cn'
import { takeWaitingFocus } from './focus-work'
import { NullText } from './null-text'
import { HEADER_HEIGHT_PX, ROW_HEIGHT_PX } from './row-window'
import { useFollowedRow } from './use-followed-row'
import { useMovedRows } from './use-moved-rows'
import { useRowWindow } from './use-row-window'

const NUMBERS_PX = 44
const SPARE_PX = 360 // the width in which columns are drawn beyond each side of the view

export interface DataTableColumn<Row> {
  key: string
  label: ReactNode
  title?: string
  width?: number
  minWidth?: number // with fixed widths, for a column that takes the rest
  align?: 'left' | 'right'
  sans?: boolean // words of ours rather than the server's
  render: (row: Row, index: number) => ReactNode // null and undefined show as NULL
  titleOf?: (row: Row, index: number) => string | undefined
}

export interface DataTableProps<Row> {
  columns: readonly DataTableColumn<Row>[]
  rows: readonly Row[] // in the order shown
  rowKey: (row: Row, index: number) => string | number
  /** The page or the order that the user asked the server for. Rows that an answer moves unasked take no press at first. */
  asked?: unknown
  selectedIndex?: number | null
  /** Answers reorder the rows all the time. The table scrolls with the selected one until the user scrolls away from it. */
  isLive?: boolean
  isMarked?: (row: Row) => boolean // tints what belongs to the selected row
  onSelect?: (row: Row, index: number) => void // makes rows selectable, with the keyboard too
  onActivate?: (row: Row, index: number) => void // double click, or Enter on the selected row
  opensOnClick?: boolean // one click activates, for rows that lead somewhere; keys still select first
  rowNumbers?: boolean
  rowNumberOffset?: number // the index of the first row of a page
  empty?: ReactNode
  stripeFill?: boolean // stripes go on below the last row
  /** Columns never grow with what they hold, and only those near the view are drawn. One without a width takes the rest. */
  fixedWidths?: boolean
  /**
   * The element that scrolls the table together with what stands around it; null until it exists. The table
   * is then as high as its rows.
   */
  page?: HTMLElement | null
  ariaLabel?: string
  className?: string
}

/** A list of records that is no query result, of any length. It fills the room it is given. */
export function DataTable<Row>({
  columns,
  rows,
  rowKey,
  asked,
  selectedIndex = null,
  isLive = false,
  isMarked,
  onSelect,
  onActivate,
  opensOnClick = false,
  rowNumbers = true,
  rowNumberOffset = 0,
  empty = 'No rows',
  stripeFill = true,
  fixedWidths = false,
  page,
  ariaLabel,
  className,
}: DataTableProps<Row>) {
  const area = useRef<HTMLDivElement>(null)
  const idBase = useId()
  const isInPage = page !== undefined
  const { scrollToRow, ...drawnRows } = useRowWindow(area, rows.length, {
    headerPx: HEADER_HEIGHT_PX,
    // In a page that scrolls as a whole, only keys scroll to the selected row. When the row moves within the
    // table, the page must not.
    focusedRow: isInPage || isLive ? null : selectedIndex,
    page,
  })
  useFollowedRow(area, rows, isLive ? selectedIndex : null, scrollToRow)
  const { start, end, topPadPx, bottomPadPx, left, width } = drawnRows
  const keys = rows.slice(start, end).map((row, offset) => rowKey(row, start + offset))
  const pressHandlers = useMovedRows({ start, keys, asked })
  const [from, to] = fixedWidths ? columnsNear(columns, left, width) : [0, columns.length]
  const drawn = useMemo(
    () => ({
      columns: columns.slice(from, to),
      firstPlace: from + (rowNumbers ? 2 : 1),
      beforePx: sumOfWidths(columns.slice(0, from)),
      afterPx: sumOfWidths(columns.slice(to)),
    }),
    [columns, from, to, rowNumbers],
  )

  const selectable = onSelect !== undefined
  useEffect(() => {
    if (selectable) takeWaitingFocus(area.current!)
  }, [selectable])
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
    const scrolled = page ?? event.currentTarget
    const next = nextSelection(event.key, selectedIndex ?? -1, rows.length, scrolled)
    const row = next === undefined ? undefined : rows[next]
    if (next === undefined || row === undefined) return
    event.preventDefault()
    if (next !== selectedIndex) onSelect(row, next) // a list may take the selection back on a second one
    if (isInPage) scrollToRow(next)
  }

  return (
    <div
      ref={area}
      role={selectable ? 'grid' : 'table'}
      tabIndex={0} // without a selection, the keys scroll it
      aria-label={ariaLabel}
      aria-rowcount={rows.length + 1}
      aria-colcount={columnCount}
      aria-activedescendant={
        selectable && selectedIsDrawn ? `${idBase}-${selectedIndex}` : undefined
      }
      onKeyDown={selectable ? moveSelection : undefined}
      {...pressHandlers}
      className={cn(
        'isolate bg-background outline-none',
        !isInPage && 'min-h-0 flex-1 overflow-auto',
        'focus-visible:outline-1 focus-visible:-outline-offset-1 focus-visible:outline-accent focus-visible:outline-solid',
        stripeFill &&
          rows.length > 0 &&
          'bg-[linear-gradient(var(--row-a)_50%,var(--row-b)_0)] bg-size-[100%_48px] bg-local bg-position-[0_26px]',
        className,
      )}
    >
      <table
        role="presentation"
        style={
          fixedWidths ? { width: sumOfWidths(columns) + (rowNumbers ? NUMBERS_PX : 0) } : undefined
        }
        className={cn(
          'relative -z-1 min-w-full border-separate border-spacing-0', // below the mark of the focus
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
            <HeaderSpacer width={drawn.beforePx} />
            {drawn.columns.map(({ key, label, title, width, align }, position) => (
              <th
                key={key}
                role="columnheader"
                aria-hidden={label === '' || undefined}
                aria-colindex={drawn.firstPlace + position}
                title={title}
                style={width === undefined ? undefined : { width, minWidth: width }}
                className={cn(headerCell, align === 'right' ? 'text-right' : 'text-left')}
              >
                {label}
              </th>
            ))}
            <HeaderSpacer width={drawn.afterPx} />
          </tr>
        </thead>
        <tbody role="rowgroup">
          <Spacer height={topPadPx} />
          {rows.slice(start, end).map((row, offset) => (
            <TableRow
              key={keys[offset]}
              id={`${idBase}-${start + offset}`}
              row={row}
              index={start + offset}
              number={rowNumbers ? rowNumberOffset + start + offset + 1 : undefined}
              drawn={drawn}
              isSelected={start + offset === selectedIndex}
              isMarked={isMarked?.(row)}
              onSelect={onSelect}
              onActivate={onActivate}
              opensOnClick={opensOnClick}
            />
          ))}
          <Spacer height={bottomPadPx} />
        </tbody>
      </table>
      {rows.length === 0 && (
        <div className="sticky left-0 px-4 py-6 text-center text-fg-2">{empty}</div>
      )}
    </div>
  )
}

/** The columns that are drawn, and the room of those before and after them. */
interface DrawnColumns<Row> {
  readonly columns: readonly DataTableColumn<Row>[]
  readonly firstPlace: number // from 1, the row numbers included
  readonly beforePx: number
  readonly afterPx: number
}

type ColumnWidth = Pick<DataTableColumn<never>, 'width' | 'minWidth'>

/** Which columns are in sight or close to it. Their widths must be fixed. */
function columnsNear(
  columns: readonly ColumnWidth[],
  leftPx: number,
  widthPx: number,
): [start: number, end: number] {
  let edge = 0
  const edges = columns.map(({ minWidth = 0, width = minWidth }) => (edge += width))
  const start = edges.findIndex((right) => right > leftPx - SPARE_PX)
  const last = edges.findIndex((right) => right > leftPx + widthPx + SPARE_PX)
  return [Math.max(0, start), last < 0 ? columns.length : last + 1]
}

function sumOfWidths(columns: readonly ColumnWidth[]): number {
  return columns.reduce((sum, { minWidth = 0, width = minWidth }) => sum + width, 0)
}

interface TableRowProps<Row> extends Pick<
  DataTableProps<Row>,
  'onSelect' | 'onActivate' | 'opensOnClick'
> {
  id: string
  row: Row
  index: number
  number: number | undefined
  drawn: DrawnColumns<Row>
  isSelected: boolean
  isMarked: boolean | undefined
}

/** While the table scrolls, only rows that are new are drawn. */
const TableRow = memo(RowOfCells) as typeof RowOfCells

function RowOfCells<Row>(props: TableRowProps<Row>) {
  const { id, row, index, number, drawn, isSelected, onSelect, onActivate, opensOnClick } = props
  const stripe = index % 2 === 0 ? 'bg-(--row-a)' : 'bg-(--row-b)'
  const onPress = opensOnClick ? onActivate : onSelect
  return (
    <tr
      id={id}
      role="row"
      aria-rowindex={index + 2}
      aria-selected={onSelect ? isSelected : undefined}
      onClick={onPress && (() => onPress(row, index))}
      onDoubleClick={onActivate && !opensOnClick ? () => onActivate(row, index) : undefined}
      className={clsx(
        'isolate', // so that it is not painted anew when its neighbours come and go
        'aria-disabled:opacity-40',
        isSelected ? 'bg-(--row-selected)' : props.isMarked ? 'bg-(--row-checked)' : stripe,
      )}
    >
      {number !== undefined && (
        <td
          role="rowheader"
          className={clsx(
            'sticky left-0 z-10 h-6 border-r border-line-soft bg-inherit pr-2 pl-1 text-right text-11 tabular-nums',
            isSelected ? 'text-fg' : 'text-fg-3',
          )}
        >
          {grouped.format(number)}
        </td>
      )}
      {drawn.beforePx > 0 && <td aria-hidden />}
      {drawn.columns.map(({ key, align, sans, render, titleOf }, position) => (
        <td
          key={key}
          role={onSelect ? 'gridcell' : 'cell'}
          aria-colindex={drawn.firstPlace + position}
          title={titleOf?.(row, index)}
          className={clsx(
            'h-6 max-w-130 truncate border-r border-line-soft px-2 text-13/6',
            sans ? 'font-sans' : 'font-mono',
            align === 'right' && 'text-right tabular-nums',
            isSelected &&
              number === undefined &&
              position === 0 &&
              'shadow-[inset_2px_0_var(--accent)]',
          )}
        >
          {render(row, index) ?? <NullText />}
        </td>
      ))}
      {drawn.afterPx > 0 && <td aria-hidden />}
    </tr>
  )
}

const grouped = new Intl.NumberFormat()

const headerCell =
  'sticky top-0 z-10 h-6.5 truncate border-r border-b border-r-line-soft border-b-line bg-surface px-2 text-12 font-semibold'

/** Stands in for the columns on one side that are not drawn. */
function HeaderSpacer({ width }: { width: number }) {
  return width > 0 && <th aria-hidden style={{ width }} className={headerCell} />
}

/** Stands in for the rows above or below that are not drawn. */
function Spacer({ height }: { height: number }) {
  if (height === 0) return null
  return (
    <tr aria-hidden>
      <td style={{ height }} className="p-0" />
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
