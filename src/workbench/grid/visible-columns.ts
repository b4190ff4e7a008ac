// Which columns the grid shows, and how wide each stands. Positions are known without asking the page, so
// that of 500 columns only those in sight are drawn.

import type { ColumnMeta } from '../../shared/results/query-result'
import { isNumericTypeName } from '../base/column-type-class'

export const GUTTER_WIDTH_PX = 44
export const DEFAULT_COLUMN_PX = 120
export const MIN_COLUMN_PX = 60
export const MAX_COLUMN_PX = 480
export const CELL_PADDING_PX = 17 // with the line at the right

export interface VisibleColumn {
  readonly col: ColumnMeta
  readonly originalIndex: number // in the result
}

export interface PlacedColumn extends VisibleColumn {
  readonly position: number // among the visible columns
  readonly left: number // from the left edge of the table, gutter included
  readonly width: number
  readonly pinnedAt: number | undefined // its place while the other columns scroll; undefined when it is not pinned
  readonly isNumeric: boolean
  readonly letters: number // how many fit into a cell, in a font whose letters are all of one width
}

/** Returns the columns that are not hidden. They are hidden by name, so columns of the same name go together. */
export function visibleColumns(
  columns: readonly ColumnMeta[],
  hidden: ReadonlySet<string>,
): VisibleColumn[] {
  return columns.flatMap((col, originalIndex) =>
    hidden.has(col.name) ? [] : [{ col, originalIndex }],
  )
}

export function placeColumns(
  columns: readonly VisibleColumn[],
  widthOf: (column: VisibleColumn) => number,
  pinned: ReadonlySet<string>,
  letterWidth: number,
): PlacedColumn[] {
  let left = GUTTER_WIDTH_PX
  let pinnedEdge = GUTTER_WIDTH_PX
  return columns.map((column, position) => {
    const width = widthOf(column)
    const isPinned = pinned.has(column.col.name)
    const placed = {
      ...column,
      position,
      left,
      width,
      pinnedAt: isPinned ? pinnedEdge : undefined,
      isNumeric: isNumericTypeName(column.col.dataTypeName),
      letters: Math.floor((width - CELL_PADDING_PX) / letterWidth),
    }
    left += width
    if (isPinned) pinnedEdge += width
    return placed
  })
}

/** The right edge of the last column. */
export function tableWidth(columns: readonly PlacedColumn[]): number {
  const last = columns.at(-1)
  return last ? last.left + last.width : GUTTER_WIDTH_PX
}

export function pinnedWidth(columns: readonly PlacedColumn[]): number {
  return columns.reduce((sum, { pinnedAt, width }) => sum + (pinnedAt === undefined ? 0 : width), 0)
}
