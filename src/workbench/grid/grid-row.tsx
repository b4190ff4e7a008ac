import { clsx } from 'clsx'
import { memo } from 'react'
import { cellTitle, formatCell, onOneLine, type CellText } from './cell-display'
import type { DrawnColumn } from './column-window'
import type { DisplayRow } from './display-rows'
import { isPlainText } from './measure-text'
import { ROW_HEIGHT_PX } from '../ui/row-window'
import type { CellButton } from './use-cell-button'

/** What all rows share. The record stays the same while its content does, since a new one draws every row anew. */
export interface GridTexts {
  readonly shownText: (row: DisplayRow, col: number) => CellText
  /** Why the cell looks as it does; undefined when its text says it all. */
  readonly note: (row: DisplayRow, col: number) => string | undefined
  /** Why the server is going to refuse a staged value; undefined when nothing speaks against it. */
  readonly fault: (row: DisplayRow, col: number) => string | undefined
  /** Whether the change with this id could not be saved, or without an id, the insertion or deletion of the row. */
  readonly hasFailed: (row: DisplayRow, editId?: string) => boolean
  readonly cellButton: CellButton | undefined
}

export interface GridRowProps {
  readonly tabId: string
  readonly index: number // among the rows shown
  readonly number: number // as the user counts them
  readonly row: DisplayRow
  readonly columns: readonly DrawnColumn[]
  readonly texts: GridTexts
  readonly isChecked: boolean
  readonly anchorCol: number | undefined
  readonly rangeStart: number | undefined // positions of the columns selected in this row
  readonly rangeEnd: number | undefined
  readonly isMatch: ((row: number, col: number) => boolean) | undefined // of the searched text
  readonly currentMatch: number | undefined
}

/** Draws one row. It is drawn again only when something in it changes, so scrolling draws only rows that are new. */
export const GridRow = memo(function GridRow(props: GridRowProps) {
  const { tabId, index, row, columns, texts, isChecked, anchorCol } = props
  const { rangeStart = Infinity, rangeEnd = -1, isMatch, currentMatch } = props
  const isNew = row.status === 'inserted'
  const isDeleted = row.status === 'deleted' || row.status === 'gone'
  const isAnchor = anchorCol !== undefined
  return (
    <div
      role="row"
      aria-rowindex={index + 2}
      aria-selected={isChecked}
      style={{ top: index * ROW_HEIGHT_PX }}
      className={clsx(
        // The cells take this colour from a variable: with `inherit`, all would be styled anew whenever the row moves.
        'absolute left-0 flex h-6 w-full bg-(--ground) whitespace-pre aria-disabled:opacity-40',
        row.status === 'deleted'
          ? '[--ground:var(--row-delete)]'
          : isNew
            ? '[--ground:var(--row-insert)]'
            : isAnchor
              ? '[--ground:var(--row-selected)]'
              : isChecked
                ? '[--ground:var(--row-checked)]'
                : index % 2 === 0
                  ? '[--ground:var(--row-a)]'
                  : '[--ground:var(--row-b)]',
        texts.hasFailed(row) && 'z-1 outline-2 -outline-offset-2 outline-danger',
      )}
    >
      <Gutter {...props} />
      {columns.map((column) => {
        const { originalIndex: col, position, width, gap, pinnedAt, isNumeric, letters } = column
        const text = texts.shownText(row, col)
        const drawn = formatCell(text, isNew)
        const editId = row.editIdByCol.get(col)
        const isRefused =
          (editId !== undefined && texts.hasFailed(row, editId)) ||
          texts.fault(row, col) !== undefined
        const isSelected = position >= rangeStart && position <= rangeEnd
        const button = texts.cellButton?.(row, column)
        // Clipping a cell costs more than drawing it, and most texts need none.
        const fits = drawn.text.length <= letters && isPlainText(drawn.text)
        return (
          <div
            key={col}
            id={cellId(tabId, index, col)}
            role="gridcell"
            aria-colindex={position + 2}
            aria-selected={isSelected || col === anchorCol || undefined}
            aria-invalid={isRefused || undefined}
            title={texts.note(row, col) ?? cellTitle(text)}
            style={{ width, marginLeft: gap || undefined, left: pinnedAt }}
            className={clsx(
              'shrink-0 border-r px-2',
              !fits && 'overflow-hidden text-ellipsis',
              pinnedAt === undefined ? 'border-line-soft' : 'sticky z-1 border-line bg-(--ground)',
              isNumeric && 'text-right',
              isDeleted ? 'text-fg-2 line-through' : !drawn.isValue && 'text-null',
              col === currentMatch
                ? tint.currentMatch
                : isMatch?.(index, col)
                  ? tint.match
                  : isSelected && col !== anchorCol
                    ? tint.range
                    : row.editedCols.has(col) && tint.edited,
              isRefused
                ? 'inset-ring-2 inset-ring-danger'
                : col === anchorCol
                  ? 'inset-ring-2 inset-ring-accent'
                  : col === currentMatch && 'inset-ring inset-ring-accent',
              button !== undefined && button !== null && 'group relative pr-7',
            )}
          >
            {fits ? drawn.text : onOneLine(drawn.text)}
            {button}
          </div>
        )
      })}
    </div>
  )
})

/** Returns the id of a cell's element, by which a screen reader also learns which cell is selected. */
export function cellId(tabId: string, row: number, col: number): string {
  return `grid-${tabId}-${row}-${col}`
}

function Gutter({ index, number, row, isChecked, anchorCol }: GridRowProps) {
  const isGone = row.status === 'gone'
  const isDeleted = row.status === 'deleted' || isGone
  const label = grouped.format(number)
  return (
    <div
      role="rowheader"
      aria-colindex={1}
      className={clsx(
        'sticky left-0 z-2 w-11 shrink-0 border-r border-line-soft font-sans text-11/6',
        isChecked ? 'bg-(--gutter-checked)' : 'bg-(--ground)',
      )}
    >
      {row.status === 'inserted' ? (
        <span
          title="New row — inserted on commit"
          className="block pr-2 text-right text-success-text"
        >
          new
        </span>
      ) : (
        <button
          type="button"
          tabIndex={-1}
          data-check={index}
          aria-label={`Select row ${label}`}
          aria-pressed={isChecked}
          title={
            isGone
              ? 'Deleted'
              : isDeleted
                ? 'Marked for deletion'
                : isChecked
                  ? 'Deselect row'
                  : 'Select row'
          }
          className={clsx(
            'block size-full text-right outline-none',
            label.length < GUTTER_LETTERS ? 'pr-2' : 'pr-0.5',
            isChecked || anchorCol !== undefined ? 'text-fg' : 'text-fg-3 hover:text-fg',
            isDeleted && 'line-through',
          )}
        >
          {label.length > GUTTER_LETTERS ? `…${label.slice(1 - GUTTER_LETTERS)}` : label}
        </button>
      )}
    </div>
  )
}

const GUTTER_LETTERS = 6 // of a longer number the end is shown, which tells the rows apart
const grouped = new Intl.NumberFormat()

// Painted as images, so that a pinned cell keeps its opaque ground below them. The contrast themes of a system leave
// only what the text itself shows.
const tint = {
  currentMatch:
    'bg-[linear-gradient(var(--cell-match-current)_0_0)] forced-colors:font-bold forced-colors:underline',
  match: 'bg-[linear-gradient(var(--cell-match)_0_0)] forced-colors:underline',
  range: 'bg-[linear-gradient(var(--cell-range)_0_0)]',
  edited: 'bg-[linear-gradient(var(--cell-edit)_0_0)] forced-colors:font-bold',
}
