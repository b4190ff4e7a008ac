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
  readonly count: number
  readonly current: number // in reading order
  readonly currentCell: GridCell | undefined
  /** Whether a cell holds the searched text; undefined while nothing is searched for. */
  readonly isMatch: ((row: number, col: number) => boolean) | undefined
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
  const isSearching = needle !== ''
  const width = columns.length
  const texts = useMemo(
    () => (isSearching ? searchedTexts(rows, width, shownText) : []),
    [isSearching, rows, width, shownText],
  )
  const matches = useMemo(() => placesOf(needle, texts), [needle, texts])
  const isMatch = useCallback(
    (row: number, col: number) => texts[row * width + col]?.includes(needle) ?? false,
    [texts, width, needle],
  )
  const cellAt = (place: number) => ({ row: Math.floor(place / width), col: place % width })
  // Stored with the matches it counts, so that new ones begin with the first.
  const [place, setPlace] = useState({ matches, index: 0 })
  const current = place.matches === matches ? place.index : 0

  const close = useCallback(() => {
    setOpen(false)
    setQuery('')
    onClose()
  }, [onClose])

  return {
    isOpen,
    query,
    current,
    setQuery,
    close,
    count: matches.length,
    currentCell: matches.length > 0 ? cellAt(matches[current]!) : undefined,
    isMatch: isSearching ? isMatch : undefined,
    open: useCallback(() => setOpen(true), []),
    step(by) {
      if (matches.length === 0) return
      const index = (current + by + matches.length) % matches.length
      setPlace({ matches, index })
      select(cellAt(matches[index]!))
    },
  }
}

/** Returns the texts of all cells in reading order, lower-cased once for all the letters that are going to be typed. */
function searchedTexts(
  rows: readonly DisplayRow[],
  width: number,
  shownText: GridTexts['shownText'],
): string[] {
  const texts: string[] = []
  for (const row of rows) {
    for (let col = 0; col < width; col++) texts.push(shownText(row, col)?.toLowerCase() ?? '')
  }
  return texts
}

function placesOf(needle: string, texts: readonly string[]): number[] {
  const places: number[] = []
  for (let at = 0; at < texts.length; at++) if (texts[at]!.includes(needle)) places.push(at)
  return places
}
