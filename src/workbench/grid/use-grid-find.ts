// Finding a text in the rows of the page, by what the grid shows.

import { useCallback, useMemo, useState } from 'react'
import type { ColumnMeta } from '../../shared/results/query-result'
import type { DisplayRow } from './display-rows'
import type { GridTexts } from './grid-row'
import type { GridModel } from './grid-model'
import type { GridCell } from './selection-range'

export interface GridFind {
  readonly isOpen: boolean
  readonly query: string
  readonly matches: readonly GridCell[] // in reading order
  readonly current: number
  readonly colsByRow: ReadonlyMap<number, ReadonlySet<number>>
  readonly open: () => void
  readonly close: () => void
  readonly setQuery: (query: string) => void
  readonly step: (by: 1 | -1) => void
}

export function useGridFind(
  rows: readonly DisplayRow[],
  columns: readonly ColumnMeta[],
  shownText: GridTexts['shownText'],
  select: GridModel['select'],
  onClose: () => void,
): GridFind {
  const [isOpen, setOpen] = useState(false)
  const [query, setQuery] = useState('')
  const needle = query.trim().toLowerCase()
  const matches = useMemo(
    () => (needle ? findMatches(rows, columns, shownText, needle) : []),
    [rows, columns, shownText, needle],
  )
  const colsByRow = useMemo(() => groupByRow(matches), [matches])
  // Kept with the matches it counts, so that new ones begin with the first.
  const [place, setPlace] = useState({ matches, index: 0 })
  const current = place.matches === matches ? place.index : 0

  const close = useCallback(() => {
    setOpen(false)
    setQuery('')
    onClose()
  }, [onClose])

  return {
    ...{ isOpen, query, matches, current, colsByRow, setQuery, close },
    open: useCallback(() => setOpen(true), []),
    step(by) {
      if (matches.length === 0) return
      const index = (current + by + matches.length) % matches.length
      setPlace({ matches, index })
      select(matches[index]!)
    },
  }
}

function findMatches(
  rows: readonly DisplayRow[],
  columns: readonly ColumnMeta[],
  shownText: GridTexts['shownText'],
  needle: string,
): GridCell[] {
  const matches: GridCell[] = []
  for (const [row, displayRow] of rows.entries()) {
    for (let col = 0; col < columns.length; col++) {
      if (shownText(displayRow, col)?.toLowerCase().includes(needle)) matches.push({ row, col })
    }
  }
  return matches
}

function groupByRow(matches: readonly GridCell[]): Map<number, Set<number>> {
  const byRow = new Map<number, Set<number>>()
  for (const { row, col } of matches) {
    const cols = byRow.get(row)
    if (cols) cols.add(col)
    else byRow.set(row, new Set([col]))
  }
  return byRow
}
