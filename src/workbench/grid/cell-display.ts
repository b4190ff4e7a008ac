// Turns the value of a cell into text. The whole text is edited and copied, but only its beginning is drawn,
// since a page holds hundreds of cells. What is masked of it, and what its title says, is decided in
// `use-grid-texts.ts`.

import { cellToText } from '../store/tables/cell-to-text'
import { isStagedCell, type DisplayRow } from './display-rows'

/** The text of a cell: null for NULL, undefined where a new row leaves the column to its default. */
export type CellText = string | null | undefined

export const MAX_CELL_CHARS = 1_000
export const MAX_TITLE_CHARS = 2_000

export function cellTextOf(row: DisplayRow, index: number): CellText {
  const value = row.row[index]
  return isStagedCell(row, index) ? (value as CellText) : cellToText(value)
}

export interface FormattedCell {
  readonly text: string
  readonly isValue: boolean // false for the words that stand in for a missing value
}

export function formatCell(text: CellText, isNewRow = false): FormattedCell {
  if (text === undefined) return { text: isNewRow ? 'DEFAULT' : '', isValue: false }
  if (text === null) return { text: 'NULL', isValue: false }
  if (text === '') return { text: "''", isValue: false }
  return { text: cut(text, MAX_CELL_CHARS), isValue: true }
}

/** Puts a text on one line, with a sign for each line break. Blanks stay: they tell values apart and indent plans. */
export function onOneLine(text: string): string {
  return text.replace(/\r\n?|\n/g, '↵').replaceAll('\t', ' ')
}

export function cellTitle(text: CellText): string | undefined {
  return text === null ? 'NULL' : text === undefined ? undefined : cut(text, MAX_TITLE_CHARS)
}

function cut(text: string, length: number): string {
  return text.length > length ? `${text.slice(0, length)}…` : text
}
