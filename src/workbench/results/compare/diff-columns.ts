// How wide the columns of a comparison are, and where each begins.

import {
  leftCell,
  rightCell,
  type CompareDiff,
  type CompareRow,
} from '../../store/compare/compare-records'
import type { CompareSession } from '../../store/compare/compare-session'
import { clamp } from '../../base/clamp'
import { isNumericTypeName } from '../../base/column-type-class'
import { comparedText } from './compared-text'

export type Sources = NonNullable<CompareSession['resultFor']>

export const KIND_WIDTH_PX = 34

const SAMPLED_ROWS = 150
const MOST_SAMPLED_CHARS = 60
const DUPLICATE_CHARS = 16 // "2 in A · 1 in B" stands there
const CHAR_PX = 7.4
const CELL_PADDING_PX = 22
const ARROW_CHARS = 3

export interface PlacedColumn {
  readonly place: number // in the comparison's columns
  readonly name: string
  readonly isKey: boolean
  readonly isNumber: boolean // stands on the right, as in the grid
  readonly width: number
  readonly left: number
  readonly pinnedAt: number | undefined // the key stays in sight
}

/** How much of an old and a new text, with an arrow between them, a column of this width shows. */
export function fittingChars(width: number): number {
  return Math.floor((width - CELL_PADDING_PX) / CHAR_PX) - ARROW_CHARS
}

export function placeColumns(
  diff: CompareDiff,
  sources: Sources,
  rows: readonly CompareRow[],
): PlacedColumn[] {
  const sample = rows.slice(0, SAMPLED_ROWS)
  let left = KIND_WIDTH_PX
  return diff.columns.map((name, place) => {
    const isKey = diff.keyIndexes.includes(place)
    const isFirstValue = place === diff.keyIndexes.length
    const lengths = sample.map((row) => {
      if (row.kind === 'duplicate' && isFirstValue) return DUPLICATE_CHARS
      const one = comparedText(leftCell(diff, sources.a, row, place)).length
      const other = comparedText(rightCell(diff, sources.b, row, place)).length
      return row.changed.includes(place) ? one + other + 5 : Math.max(one, other)
    })
    const widest = Math.min(MOST_SAMPLED_CHARS, Math.max(0, ...lengths))
    const chars = Math.max(name.length + (isKey ? 3 : 0), widest)
    const width = Math.round(clamp(CELL_PADDING_PX + CHAR_PX * chars, 88, 320))
    left += width
    const start = left - width
    const isNumber = isNumericTypeName(sources.a.types?.[sources.a.columns.indexOf(name)] ?? '')
    return { place, name, isKey, isNumber, width, left: start, pinnedAt: isKey ? start : undefined }
  })
}
