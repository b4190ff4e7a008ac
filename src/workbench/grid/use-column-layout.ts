// Where the columns stand: at the width that the user gave them, else wide enough for what they hold.

import { useMemo, useState } from 'react'
import type { QueryResult } from '../../shared/results/query-result'
import type { OutgoingKeys } from './foreign-keys/use-outgoing-keys'
import type { WorkbenchTab } from '../store/session/workbench-tab'
import { cellToText } from '../store/tables/cell-to-text'
import { autoFitWidth } from './auto-fit-width'
import { formatCell, onOneLine } from './cell-display'
import { letterWidthIn, measureIn, measureMonospaceIn } from './measure-text'
import {
  DEFAULT_COLUMN_PX,
  placeColumns,
  visibleColumns,
  type PlacedColumn,
} from './visible-columns'

const SAMPLE_ROWS = 100
export const CELL_FONT = '13px var(--font-mono)'
export const HEADER_FONT = '600 12px var(--font-sans)'

export function useColumnLayout(
  result: QueryResult,
  { hiddenColumns, stickyColumns, columnWidths }: WorkbenchTab,
  keys: OutgoingKeys,
): readonly PlacedColumn[] {
  const [measured, setMeasured] = useState(() => ({ result, widths: fittingWidths(result, keys) }))
  if (measured.result !== result) {
    setMeasured({ result, widths: widened(measured, result, keys) })
  }
  const { widths } = measured
  return useMemo(
    () =>
      placeColumns(
        visibleColumns(result.columns, hiddenColumns),
        ({ originalIndex }) =>
          columnWidths.get(originalIndex) ?? widths[originalIndex] ?? DEFAULT_COLUMN_PX,
        stickyColumns,
        letterWidthIn(CELL_FONT),
      ),
    [result, hiddenColumns, columnWidths, stickyColumns, widths],
  )
}

/** Returns the room at the end of a cell for the button that leads to the referenced row. */
export function roomForLink(keys: OutgoingKeys, column: string): number {
  return keys.has(column) ? 28 : 0
}

/** Keeps the widths on the next page of the same columns, unless longer texts need more room. */
function widened(
  before: { result: QueryResult; widths: number[] },
  result: QueryResult,
  keys: OutgoingKeys,
): number[] {
  const { columns } = before.result
  return fittingWidths(result, keys).map((width, index) =>
    columns[index]?.name === result.columns[index]?.name
      ? Math.max(width, before.widths[index] ?? 0)
      : width,
  )
}

function fittingWidths({ columns, rows }: QueryResult, keys: OutgoingKeys): number[] {
  const measure = measureMonospaceIn(CELL_FONT)
  const measureHeader = measureIn(HEADER_FONT)
  // The sample is spread over the whole result and includes its end, since numbers tend to grow.
  const step = Math.ceil(rows.length / SAMPLE_ROWS)
  const sample = rows.filter((_, at) => at % step === 0 || at === rows.length - 1)
  return columns.map(({ name }, index) =>
    autoFitWidth(
      name,
      sample.map((row) => onOneLine(formatCell(cellToText(row[index])).text)),
      measure,
      {
        measureHeader,
        min: DEFAULT_COLUMN_PX,
        headerExtra: 40,
        padding: 24 + roomForLink(keys, name),
      },
    ),
  )
}
