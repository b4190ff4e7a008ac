// The columns of hits and of SQL rows: one line of text a cell, each column as wide as its texts need.

import type { ReactNode } from 'react'
import { clamp } from '../../base/clamp'
import { autoFitWidth } from '../../grid/auto-fit-width'
import { cellTitle, MAX_CELL_CHARS, onOneLine } from '../../grid/cell-display'
import { measureIn, measureMonospaceIn } from '../../grid/measure-text'
import { CELL_FONT, HEADER_FONT } from '../../grid/use-column-layout'
import type { DataTableColumn } from '../../ui/data-table'

export interface TextColumn<Row> {
  readonly key: string
  readonly name: string
  readonly label?: ReactNode // in place of the name
  readonly title: string
  readonly width?: number
  readonly align?: 'left' | 'right'
  readonly textOf: (row: Row) => string | null
}

// How many cells are measured in all, so that a thousand columns take no longer than ten.
const MEASURED_CELLS = 3_000

export function textColumns<Row>(
  columns: readonly TextColumn<Row>[],
  rows: readonly Row[],
): DataTableColumn<Row>[] {
  const measure = measureMonospaceIn(CELL_FONT)
  const measureHeader = measureIn(HEADER_FONT)
  const measuredRows = clamp(Math.floor(MEASURED_CELLS / columns.length), 3, 100)
  const step = Math.max(1, Math.ceil(rows.length / measuredRows))
  const sample = rows.filter((_, index) => index % step === 0)
  return [
    ...columns.map(({ key, name, label = name, title, width, align = 'left', textOf }) => ({
      key,
      label,
      title,
      align,
      width: width ?? autoFitWidth(name, sample.map(textOf), measure, { measureHeader }),
      render: (row: Row) => drawn(textOf(row)),
      titleOf: (row: Row) => cellTitle(textOf(row) ?? undefined),
    })),
    { key: 'rest', label: '', render: () => '' }, // takes the room that is left over
  ]
}

function drawn(text: string | null): string | null {
  return text && onOneLine(text.slice(0, MAX_CELL_CHARS))
}
