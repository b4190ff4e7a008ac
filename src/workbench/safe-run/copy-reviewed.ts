// Copies what a Safe Run has changed. Once it is committed, the review is the only place that still has the old values.

import { maskValue } from '../../shared/masking/mask-value'
import { copyValue, writeCells } from '../grid/copied-cells'
import { formatRows } from '../grid/copy-formats'
import { cellToText } from '../store/tables/cell-to-text'
import type { SafeRunDiff, SafeRunDiffRow } from './build-safe-run-diff'
import type { ReviewMasking } from './review-columns'

export type Side = 'before' | 'after'

/** Returns the text that the review shows; undefined where the row has no value on this side. */
export function reviewedText(
  row: SafeRunDiffRow,
  side: Side,
  col: number,
  { masked, style }: ReviewMasking,
): string | null | undefined {
  const values = row[side]
  if (!values) return undefined
  const text = cellToText(values[col])
  const mask = masked.get(col)
  return mask ? maskValue(text, mask.kind, style) : text
}

export function copyReviewedValue(text: string | null): void {
  void copyValue(text ?? 'NULL').catch(() => {}) // the browser may refuse
}

/** Copies all rows as they were, or as they are now. */
export function copyReviewedRows(
  { columns, rows }: SafeRunDiff,
  side: Side,
  masking: ReviewMasking,
): void {
  const cols = columns.map((_, col) => col)
  const texts = rows
    .filter((row) => row[side])
    .map((row) => cols.map((col) => reviewedText(row, side, col, masking) ?? null))
  void writeCells(formatRows('tsv', columns, texts, cols), texts).catch(() => {})
}
