/*
 * Draws the rows of a comparison as a scrolling grid and reports which row the user picks.
 * DiffGrid places the columns, asks the row and column windows what is in sight, and gives the
 * drawn columns to the header cells and to a memoised DiffRow for each row of the window. The
 * selection is held by the caller: it comes in as an index into the rows and goes out through
 * onSelect, on a click or a key. Cells turn both sides into text, mask it and only then shorten
 * it. NULL travels as null until it is drawn, which keeps it apart from empty text.
 */
import { KeyRound } from 'lucide-react'
import { memo, useEffect, useMemo, useRef, type KeyboardEvent, type ReactNode } from 'react'
import {
  leftCell,
  rightCell,
  type CellValue,
  type CompareDiff,
  type CompareRow,
} from '../../store/compare/compare-records'
import { cellTitle, formatCell, MAX_TITLE_CHARS, onOneLine } from '../../grid/cell-display'
import { changeInView } from '../../grid/change-in-view'
import { computeColumnWindow, drawnColumns, type Drawn } from '../../grid/column-window'
import { useColumnMasking } from '../../store/presentation/use-column-masking'
import { cn } from '../../ui/cn'
import { NullText } from '../../ui/null-text'
import { useRowWindow } from '../../ui/use-row-window'
import { comparedText } from './compared-text'
import {
  fittingChars,
  KIND_WIDTH_PX,
  placeColumns,
  type PlacedColumn,
  type Sources,
} from './diff-columns'
import { KINDS } from './kinds'

/**
 * Must agree with the h-7 class of the header and the rows. Rows are placed absolutely at index
 * times this height, so changing only one of the two leaves gaps or overlaps.
 */
const ROW_PX = 28

export interface DiffGridProps {
  readonly diff: CompareDiff
  readonly sources: Sources
  readonly rows: readonly CompareRow[]
  readonly selected: number // -1 for none
  readonly onSelect: (index: number) => void
}

/** The rows of a comparison. The kind and the key stay in sight while one scrolls sideways. */
export function DiffGrid({ diff, sources, rows, selected, onSelect }: DiffGridProps) {
  const area = useRef<HTMLDivElement>(null)
  // Widths come from the first rows of the list, so a new rows array may move the columns. The
  // memo spares writing out every sampled cell twice, once for each side, on each scroll.
  const columns = useMemo(() => placeColumns(diff, sources, rows), [diff, sources, rows])
  // The header is as high as a row, so one constant serves both. The -1 for no selection becomes
  // null here, so the hook is not handed a negative row.
  const {
    start,
    end,
    left,
    width: inSight,
  } = useRowWindow(area, rows.length, {
    rowHeightPx: ROW_PX,
    overscan: 8,
    headerPx: ROW_PX,
    focusedRow: selected < 0 ? null : selected,
  })
  const { start: first, end: last } = computeColumnWindow(columns, left, inSight)
  // DiffRow is memoised and compares its columns by identity. Depending on the two numbers, and
  // not on the window object, keeps this array the same while a scroll stays within the same
  // columns, so rows already drawn need no new render.
  const drawn = useMemo(
    () => drawnColumns(columns, { start: first, end: last }),
    [columns, first, last],
  )
  // A new comparison, or a list of another length, starts again at the top. The effect watches the
  // count and not the array, so a new array of equal length keeps its scroll position.
  useEffect(() => {
    area.current?.scrollTo({ top: 0 }) // newer browsers return a promise, which is no cleanup
  }, [diff, rows.length])
  // The right edge of the last column is the width of the whole content. Columns of 88 and 120
  // pixels begin at 34 and 122, which gives 242; with no columns only the 34 of the kind remain.
  const width = (columns.at(-1)?.left ?? KIND_WIDTH_PX) + (columns.at(-1)?.width ?? 0)

  // Works out the target row from the current selection, which may be -1. ArrowDown then leads to
  // row 0, and ArrowUp gives -2, which is raised to 0 below.
  function moveSelection(event: KeyboardEvent<HTMLDivElement>) {
    const { clientHeight } = event.currentTarget
    // One row less than fits below the header, so that a row of the old page stays in sight. A
    // height of 308 gives 280 / 28 - 1 = 9 rows; a very low grid still moves by 1.
    const page = Math.max(1, Math.floor((clientHeight - ROW_PX) / ROW_PX) - 1)
    const next = new Map([
      ['ArrowDown', selected + 1],
      ['ArrowUp', selected - 1],
      ['PageDown', selected + page],
      ['PageUp', selected - page],
      ['Home', 0],
      ['End', rows.length - 1],
    ]).get(event.key)
    // Keys outside the map return before preventDefault, so that Tab and the rest keep their usual
    // effect. An empty list must stop here too, since the clamp below would yield -1.
    if (next === undefined || rows.length === 0) return
    event.preventDefault()
    onSelect(Math.min(rows.length - 1, Math.max(0, next)))
  }

  // The header counts as row 1 and the kind as column 1. That is why the totals add 1 here, while
  // the zero-based indexes of rows and cells add 2.
  return (
    <div className="relative flex min-h-0 flex-1">
      <div
        ref={area}
        role="grid"
        tabIndex={0}
        aria-label="Differences"
        aria-rowcount={rows.length + 1}
        aria-colcount={columns.length + 1}
        onKeyDown={moveSelection}
        className="peer min-w-0 flex-1 overflow-auto bg-background outline-none"
      >
        <div style={{ width }} className="min-w-full">
          <div role="row" className="sticky top-0 z-20 flex h-7 border-b border-line bg-surface">
            <span
              role="columnheader"
              aria-label="Kind"
              style={{ width: KIND_WIDTH_PX }}
              className="sticky left-0 z-1 shrink-0 bg-surface"
            />
            {drawn.map((column) => (
              <HeaderCell
                key={column.place}
                column={column}
                changes={column.isKey ? 0 : (diff.changedPerColumn[column.place] ?? 0)}
              />
            ))}
          </div>
          <div role="rowgroup" className="relative" style={{ height: rows.length * ROW_PX }}>
            {rows.slice(start, end).map((row, offset) => (
              <DiffRow
                key={start + offset}
                index={start + offset}
                isSelected={start + offset === selected}
                diff={diff}
                sources={sources}
                row={row}
                onSelect={onSelect}
                columns={drawn}
              />
            ))}
          </div>
        </div>
      </div>
      {/* A ring of the grid's own would lie below its rows. */}
      <span
        aria-hidden
        className="pointer-events-none absolute inset-0 z-30 inset-ring-accent peer-focus-visible:inset-ring"
      />
    </div>
  )
}

/**
 * For a value column pinnedAt is undefined, so no left offset is set; a key column sticks at its
 * own start. Key columns are passed 0 changes and show no count.
 */
function HeaderCell({ column, changes }: { column: Drawn<PlacedColumn>; changes: number }) {
  const { place, name, isKey, isNumber, width, gap, pinnedAt } = column
  return (
    <span
      role="columnheader"
      aria-colindex={place + 2}
      title={isKey ? `${name} (key)` : name}
      style={{ width, marginLeft: gap || undefined, left: pinnedAt }}
      className={cn(
        'flex shrink-0 items-center gap-1 border-r border-line-soft bg-surface px-2 text-12 font-semibold',
        isKey && 'sticky z-1',
      )}
    >
      <span className={cn('min-w-0 flex-1 truncate', isNumber && 'text-right')}>{name}</span>
      {isKey && <KeyRound role="img" aria-label="key column" className="size-3 text-fg-3" />}
      {changes > 0 && (
        <span
          title={`${changes.toLocaleString()} changed`}
          className="rounded-xs bg-(--cell-edit) px-1 text-11 font-normal tabular-nums"
        >
          {changes.toLocaleString()}
        </span>
      )}
    </span>
  )
}

/**
 * Gets isSelected and not the selected index, so that moving the selection changes the props of
 * two rows only. This holds as long as the caller passes a stable onSelect.
 */
const DiffRow = memo(function DiffRow({
  diff,
  sources,
  row,
  index,
  columns,
  isSelected,
  onSelect,
}: Omit<DiffGridProps, 'rows' | 'selected'> & {
  row: CompareRow
  /**
   * The place in the filtered list, not in either source. It also sets the position: index 3 lies
   * 84 pixels down.
   */
  index: number
  columns: readonly Drawn<PlacedColumn>[]
  isSelected: boolean
}) {
  // The tint sets the --ground variable, which the row and its pinned cells both paint. Pinned
  // cells need that opaque ground, or the columns scrolling beneath would show through.
  const { glyph, label, tone, tint } = KINDS[row.kind]
  const firstValue = diff.keyIndexes.length // the key comes first
  const masked = useColumnMasking(undefined)
  return (
    <div
      role="row"
      aria-rowindex={index + 2}
      aria-selected={isSelected}
      onClick={() => onSelect(index)}
      style={{ top: index * ROW_PX }}
      className={cn(
        'absolute flex h-7 w-full min-w-max border-b border-line-soft bg-(--ground)',
        tint,
        isSelected &&
          'after:pointer-events-none after:absolute after:inset-0 after:z-10 after:inset-ring-[1.5px] after:inset-ring-accent',
      )}
    >
      <span
        role="rowheader"
        aria-label={label}
        style={{ width: KIND_WIDTH_PX }}
        className={cn(
          'sticky left-0 z-1 shrink-0 bg-(--ground) text-center font-mono text-13/7 font-semibold',
          tone,
        )}
      >
        {glyph}
      </span>
      {columns.map(({ place, isKey, isNumber, width, gap, pinnedAt }) => {
        const isChanged = row.changed.includes(place)
        // Masking works on the text before anything is shortened, so the title, the label and the
        // cell all start from the masked form.
        const shown = (value: CellValue) => masked(diff.columns[place] ?? '', textOrNull(value))
        const before = shown(leftCell(diff, sources.a, row, place))
        const after = shown(rightCell(diff, sources.b, row, place))
        // False for an unchanged cell, which then gets neither a title nor a label of its own.
        const change = isChanged && changeInView(before, after, 2 * MAX_TITLE_CHARS).map(cellTitle)
        // A duplicate row writes its counts once, in the first column after the key, and leaves
        // its other value columns blank. A changed cell shows both texts, cut to the width: 320
        // pixels leave 40 - 3 = 37 characters. Any other cell shows A's text if A has the row, and
        // B's otherwise.
        return (
          <span
            key={place}
            role="gridcell"
            aria-colindex={place + 2}
            title={change ? change.join(' → ') : undefined}
            aria-label={change ? `changed from ${change[0]} to ${change[1]}` : undefined}
            style={{ width, marginLeft: gap || undefined, left: pinnedAt }}
            className={cn(
              'shrink-0 truncate border-r border-line-soft px-2 font-mono text-13/7',
              isNumber && 'text-right tabular-nums',
              isKey && 'sticky z-1 bg-(--ground)',
              isChanged && 'bg-(--cell-edit)',
            )}
          >
            {row.kind === 'duplicate' && !isKey
              ? place === firstValue && <Counts row={row} />
              : isChanged
                ? changedValue(changeInView(before, after, fittingChars(width)))
                : drawnValue(row.li >= 0 ? before : after)}
          </span>
        )
      })}
    </div>
  )
})

/**
 * A missing list counts as 0. placeColumns reserves 16 characters for this text, so a longer
 * wording must be allowed for there as well.
 */
function Counts({ row: { lis = [], ris = [] } }: { row: CompareRow }) {
  return (
    <span className="font-sans text-fg-2">
      {lis.length.toLocaleString()} in A · {ris.length.toLocaleString()} in B
    </span>
  )
}

/** Both texts shrink, so that the new value of a long text is never out of sight. */
function changedValue([before, after]: readonly (string | null)[]): ReactNode {
  // The arrow is a flex item of its own, and whitespace-pre keeps the blanks around it from
  // collapsing.
  return (
    <span className="inline-flex max-w-full whitespace-pre">
      <s className="truncate text-fg-2">{drawnValue(before)}</s> →{' '}
      <b className="truncate">{drawnValue(after)}</b>
    </span>
  )
}

/** A cell has room for the beginning alone, and many whole texts would take seconds to draw. */
function drawnValue(text: string | null | undefined): ReactNode {
  // Tests for null and undefined alone, so empty text is not drawn as NULL.
  return text === null || text === undefined ? <NullText /> : onOneLine(formatCell(text).text)
}

/**
 * Keeps null apart, because comparedText writes both NULL and empty text as an empty string.
 * Masking and drawing rely on the difference.
 */
export function textOrNull(value: CellValue): string | null {
  return value === null || value === undefined ? null : comparedText(value)
}

/**
 * Gives the whole text, unlike drawnValue, for places with room for it. Empty text passes through
 * as it is.
 */
export function shownValue(text: string | null | undefined): ReactNode {
  return text ?? <NullText />
}
