// What presentation mode hides in a grid. The grid asks here for every text that it shows, copies or searches.

import type { ColumnMeta, Row } from '../../shared/results/query-result'
import type { CellText } from './cell-display'

export interface GridMasking {
  readonly active: boolean
  readonly masked: ReadonlyMap<number, { readonly kind: string }> // by column
  readonly isHidden: (resultRow: number, col: number) => boolean
  readonly show: (text: CellText, resultRow: number, col: number) => CellText
  readonly maskRow: (row: Row, resultRow: number) => Row
  readonly reveal: (resultRow: number, col: number) => void
}

const nothingMasked: GridMasking = {
  active: false,
  masked: new Map(),
  isHidden: () => false,
  show: (text) => text,
  maskRow: (row) => row,
  reveal: () => {},
}

/** The place for presentation mode: nothing is masked before it exists. */
export function useGridMasking(
  _tabId: string,
  _columns: readonly ColumnMeta[],
  _rows: readonly Row[],
): GridMasking {
  return nothingMasked
}
