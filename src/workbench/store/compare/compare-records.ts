// What a comparison of two results is made of.

export const MAX_COMPARE_ROWS = 200_000 // on each side

export type CellValue = unknown
export type SourceRow = readonly CellValue[]

/** The rows of one side. */
export interface CompareSource {
  readonly columns: readonly string[] // names may repeat
  readonly types?: readonly (string | undefined)[]
  readonly rows: readonly SourceRow[]
}

export interface CompareOptions {
  readonly keys: readonly string[] // tell which rows are the same; none: whole rows are matched
  readonly ignore: readonly string[]
  readonly tolerance: number
  readonly ignoreCase: boolean
  readonly trimWhitespace: boolean
}

export const DEFAULT_COMPARE_OPTIONS: CompareOptions = {
  keys: [],
  ignore: [],
  tolerance: 0,
  ignoreCase: false,
  trimWhitespace: false,
}

export type DiffKind = 'added' | 'removed' | 'changed' | 'unchanged' | 'duplicate'

/** The kinds of rows that are shown at first. */
export const DIFF_ONLY: readonly DiffKind[] = ['added', 'removed', 'changed', 'duplicate']

export interface CompareRow {
  readonly kind: DiffKind
  readonly li: number // its place among the rows of side A, or -1
  readonly ri: number // and of side B
  readonly changed: readonly number[] // places in `columns`
  readonly lis?: readonly number[] // of a key that occurs more than once: all its rows
  readonly ris?: readonly number[]
}

export interface CompareDiff {
  readonly columns: readonly string[] // key columns first
  readonly leftIndex: readonly number[]
  readonly rightIndex: readonly number[]
  readonly keys: readonly string[]
  readonly keyIndexes: readonly number[]
  readonly onlyLeft: readonly string[]
  readonly onlyRight: readonly string[]
  readonly ignored: readonly string[]
  readonly pairedByPosition: readonly string[]
  readonly summary: CompareSummary
  readonly rows: readonly CompareRow[]
  readonly changedPerColumn: readonly number[]
}

export interface CompareSummary {
  readonly added: number
  readonly removed: number
  readonly changed: number
  readonly unchanged: number
  readonly duplicates: number
}

export class CompareError extends Error {
  override readonly name = 'CompareError'

  constructor(
    readonly code: 'too-large' | 'no-columns' | 'missing-key' | 'cancelled',
    message: string,
  ) {
    super(message)
  }
}

export function leftCell(
  { leftIndex }: CompareDiff,
  { rows }: CompareSource,
  { li }: CompareRow,
  column: number,
): CellValue {
  return rows[li]?.[leftIndex[column]!]
}

export function rightCell(
  { rightIndex }: CompareDiff,
  { rows }: CompareSource,
  { ri }: CompareRow,
  column: number,
): CellValue {
  return rows[ri]?.[rightIndex[column]!]
}

export function filterRows(
  rows: readonly CompareRow[],
  kinds: ReadonlySet<DiffKind>,
): readonly CompareRow[] {
  return rows.filter(({ kind }) => kinds.has(kind))
}
