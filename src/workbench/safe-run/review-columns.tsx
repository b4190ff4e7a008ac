// How the rows of a review are drawn: a mark for each row, and in each changed cell what it was and what
// it is now.

import { clsx } from 'clsx'
import type { ReactNode } from 'react'
import { maskValue } from '../../shared/masking/mask-value'
import type { MaskedColumns } from '../../shared/masking/masked-columns'
import type { MaskStyle } from '../../shared/settings/settings-shape'
import { onOneLine } from '../grid/cell-display'
import { changeInView } from '../grid/change-in-view'
import { clamp } from '../base/clamp'
import { measureIn, measureMonospaceIn } from '../grid/measure-text'
import { CELL_FONT, HEADER_FONT } from '../grid/use-column-layout'
import { CELL_PADDING_PX, MAX_COLUMN_PX, MIN_COLUMN_PX } from '../grid/visible-columns'
import { isNumericTypeName } from '../base/column-type-class'
import { cellToText } from '../store/tables/cell-to-text'
import type { DataTableColumn } from '../ui/data-table'
import { NullText } from '../ui/null-text'
import type { SafeRunDiff, SafeRunDiffRow } from './build-safe-run-diff'
import { reviewOrder } from './review-order'

const MAX_CELL_CHARS = 400
const DRAWN_CHARS = 80 // more than the widest column shows
const MEASURED_ROWS = 30
const ARROW = ' → '

export interface ReviewMasking {
  readonly masked: MaskedColumns
  readonly style: MaskStyle
}

type Status = SafeRunDiffRow['status']
type Text = string | null

export interface ReviewColumnsInput {
  readonly diff: SafeRunDiff
  readonly keyColumns: readonly string[]
  readonly masking: ReviewMasking
  readonly roomPx: number // the width that the table's columns have without scrolling
}

export function buildColumns(input: ReviewColumnsInput): DataTableColumn<SafeRunDiffRow>[] {
  const { diff, keyColumns, masking, roomPx } = input
  const { columns, rows } = diff
  const measure = measureMonospaceIn(CELL_FONT)
  const measureHeader = measureIn(HEADER_FONT)
  const arrowPx = measure(ARROW)
  const textPx = (text: string) => (text.length > DRAWN_CHARS ? MAX_COLUMN_PX : measure(text))
  const widthOf = (texts: Text[]) =>
    texts.reduce((sum, text) => sum + textPx(drawn(text)), (texts.length - 1) * arrowPx)
  const measured = columns.map((column, col) => {
    const textsOf = (row: SafeRunDiffRow) => cellTexts(row, col, masking)
    const widths = tellingRows(rows, col).map((row) => widthOf(shownTexts(textsOf(row))))
    const wanted = Math.ceil(Math.max(measureHeader(column.name), ...widths)) + CELL_PADDING_PX
    const width = clamp(wanted, MIN_COLUMN_PX, MAX_COLUMN_PX)
    const isChanged = rows.some(({ changed }) => changed[col])
    return { ...column, textsOf, width, isChanged, isKey: keyColumns.includes(column.name) }
  })
  return [
    { key: 'mark', label: '', width: 28, sans: true, render: ({ status }) => <Mark of={status} /> },
    ...reviewOrder(measured, roomPx).map((place): DataTableColumn<SafeRunDiffRow> => {
      const { name, dataTypeName, textsOf, width } = measured[place]!
      return {
        key: `${place}`,
        label: name,
        title: dataTypeName ? `${name} — ${dataTypeName}` : name,
        width,
        align: isNumericTypeName(dataTypeName) ? 'right' : 'left',
        render(row) {
          const texts = shownTexts(textsOf(row))
          return drawCell(row.status, texts, widthOf(texts) <= width - CELL_PADDING_PX)
        },
        titleOf: (row) =>
          inView(textsOf(row), 2 * MAX_CELL_CHARS)
            .map((text) => cut(text ?? 'NULL', MAX_CELL_CHARS))
            .join(ARROW),
      }
    }),
    { key: 'rest', label: '', render: () => '' }, // takes the room that is left over
  ]
}

/**
 * The rows that decide how wide a column is: the first, which are seen at once, the first changes, and the one
 * with the longest plain value. Writing out every cell of a wide table takes longer than all the rest.
 */
function tellingRows(rows: readonly SafeRunDiffRow[], col: number): SafeRunDiffRow[] {
  const lengthOf = (value: unknown) => (typeof value === 'object' ? 0 : String(value).length)
  let [longest, most] = [0, 0]
  rows.forEach(({ before, after, changed }, index) => {
    const length = lengthOf((after ?? before)?.[col]) + (changed[col] ? lengthOf(before?.[col]) : 0)
    if (length > most) [longest, most] = [index, length]
  })
  return [
    ...rows.slice(0, MEASURED_ROWS),
    ...rows.filter(({ changed }) => changed[col]).slice(0, MEASURED_ROWS),
    ...rows.slice(longest, longest + 1),
  ]
}

/** What the cell was and is, when the statement changed it; else the one text that there is. */
function cellTexts(
  { status, before, after, changed }: SafeRunDiffRow,
  col: number,
  { masked, style }: ReviewMasking,
): Text[] {
  const mask = masked.get(col)
  const textOf = (value: unknown): Text => {
    const text = cellToText(value)
    return mask ? maskValue(text, mask.kind, style) : text
  }
  const [old, now] = [before?.[col], after?.[col]]
  if (changed[col]) return [textOf(old), textOf(now)]
  const isGone = status === 'deleted' || status === 'old'
  return [textOf(isGone ? (old ?? now) : now)]
}

function shownTexts(texts: Text[]): Text[] {
  return inView(texts).map((text) => text && onOneLine(cut(text, DRAWN_CHARS)))
}

function inView(texts: Text[], fittingChars?: number): readonly Text[] {
  const [old = null, now] = texts
  return now === undefined ? texts : changeInView(old, now, fittingChars)
}

function cut(text: string, length: number): string {
  return text.length > length ? `${text.slice(0, length)}…` : text
}

function drawn(text: Text): string {
  return text === null ? 'NULL' : text === '' ? "''" : text
}

const marks: Partial<Record<Status, { sign: string; label: string; tone: string }>> = {
  changed: { sign: '~', label: 'changed', tone: 'text-warning-text' },
  inserted: { sign: '+', label: 'new row', tone: 'text-accent-text' },
  new: { sign: '+', label: 'new row', tone: 'text-accent-text' },
  deleted: { sign: '−', label: 'removed row', tone: 'text-danger-text' },
  old: { sign: '−', label: 'removed row', tone: 'text-danger-text' },
}

function Mark({ of: status }: { of: Status }) {
  const mark = marks[status]
  if (!mark) return <span className="sr-only">{status}</span>
  return (
    <span
      role="img"
      aria-label={mark.label}
      className={clsx('-mx-2 block text-center font-semibold', mark.tone)}
    >
      {mark.sign}
    </span>
  )
}

const grounds: Partial<Record<Status, string>> = {
  inserted: 'bg-(--diff-added)',
  new: 'bg-(--diff-added)',
  deleted: 'bg-(--diff-removed) text-fg-2 line-through',
  old: 'bg-(--diff-removed) text-fg-2 line-through',
  unchanged: 'text-fg-2',
}

/** Draws one cell. Only texts that do not fit are clipped, so that the table is painted far sooner. */
function drawCell(status: Status, [first = null, second]: Text[], fits: boolean): ReactNode {
  const clip = !fits && 'overflow-hidden text-ellipsis'
  if (second === undefined) {
    const ground = grounds[status]
    if (!ground && fits) return first || <Value text={first} />
    return (
      <span className={clsx('-mx-2 block px-2', ground, clip)}>
        <Value text={first} />
      </span>
    )
  }
  return (
    // Both texts shrink, so that the new value of a long text is never out of sight.
    <span className={clsx('-mx-2 bg-(--diff-changed) px-2', fits ? 'block' : 'flex')}>
      <s className={clsx('text-fg-2', clip)}>
        <Value text={first} />
      </s>
      <span aria-hidden className="text-fg-3">
        {ARROW}
      </span>
      <b className={clsx('font-semibold', clip)}>
        <Value text={second} />
      </b>
    </span>
  )
}

function Value({ text }: { text: Text }) {
  if (text === null) return <NullText />
  return text === '' ? <span className="text-null">{drawn(text)}</span> : text
}
