// How the rows of a review are drawn: a mark for each row, and in each changed cell what it was and what
// it is now.

import type { ReactNode } from 'react'
import { maskValue } from '../../shared/masking/mask-value'
import type { MaskedColumns } from '../../shared/masking/masked-columns'
import type { MaskStyle } from '../../shared/settings/settings-shape'
import { autoFitWidth } from '../grid/auto-fit-width'
import { measureIn, measureMonospaceIn } from '../grid/measure-text'
import { CELL_FONT, HEADER_FONT } from '../grid/use-column-layout'
import { CELL_PADDING_PX } from '../grid/visible-columns'
import { isNumericTypeName } from '../results/column-type-class'
import { cellToText } from '../tables/cell-to-text'
import { cn } from '../ui/cn'
import type { DataTableColumn } from '../ui/data-table'
import { NullText } from '../ui/null-text'
import type { SafeRunDiff, SafeRunDiffRow } from './build-safe-run-diff'
import { changeInView } from './change-in-view'
import { reviewOrder } from './review-order'

const MAX_CELL_CHARS = 400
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
  readonly roomPx: number // for the columns of the table, before one has to scroll
}

export function buildColumns(input: ReviewColumnsInput): DataTableColumn<SafeRunDiffRow>[] {
  const { diff, keyColumns, masking, roomPx } = input
  const { columns, rows } = diff
  const measure = measureMonospaceIn(CELL_FONT)
  const measureHeader = measureIn(HEADER_FONT)
  const measured = columns.map((column, col) => {
    const textsOf = (row: SafeRunDiffRow) => cellTexts(row, col, masking)
    const width = autoFitWidth(
      column.name,
      rows.map((row) => shownTexts(textsOf(row)).map(drawn).join(ARROW)),
      measure,
      { measureHeader, padding: CELL_PADDING_PX + 1, headerExtra: CELL_PADDING_PX + 1 },
    )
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
        render: (row) => drawCell(row.status, shownTexts(textsOf(row))),
        titleOf: (row) =>
          textsOf(row)
            .map((text) => cut(text) ?? 'NULL')
            .join(ARROW),
      }
    }),
    { key: 'rest', label: '', render: () => '' }, // takes the room that is left over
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
  const [old, now] = texts
  return (old && now ? changeInView(old, now) : texts).map(cut)
}

function cut(text: Text): Text {
  return text && text.length > MAX_CELL_CHARS ? `${text.slice(0, MAX_CELL_CHARS)}…` : text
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
      className={cn('-mx-2 block text-center font-semibold', mark.tone)}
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

/** Most cells are plain text, and as such the table is drawn far sooner. */
function drawCell(status: Status, [first = null, second]: Text[]): ReactNode {
  const isChange = second !== undefined
  const ground = isChange ? 'bg-(--diff-changed)' : grounds[status]
  if (!ground) return first || <Value text={first} />
  return (
    <span className={cn('-mx-2 block truncate px-2', ground)}>
      {isChange ? <Change from={first} to={second} /> : <Value text={first} />}
    </span>
  )
}

function Change({ from, to }: { from: Text; to: Text }): ReactNode {
  return (
    // Each gives way to the other, so that the new value of a long text is never out of sight.
    <span className="inline-flex max-w-full">
      <s className="truncate text-fg-2">
        <Value text={from} />
      </s>
      <span aria-hidden className="shrink-0 whitespace-pre text-fg-3">
        {ARROW}
      </span>
      <b className="truncate font-semibold">
        <Value text={to} />
      </b>
    </span>
  )
}

function Value({ text }: { text: Text }) {
  if (text === null) return <NullText />
  return text === '' ? <span className="text-null">{drawn(text)}</span> : text
}
