/*
 * Reads the searched cells again when the rows or the chosen columns change. The effect stores
 * each outcome together with the rows and columns it was read for. Rendering hands it out only
 * while both still match, so old texts never appear beside new rows.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { GridModel } from '../grid/grid-model'
import { errorText } from '../store/error-text'
import { searchedCells, type SearchedCells } from './searched-texts'

interface Reading {
  readonly rows: GridModel['rows']
  readonly key: string
  readonly searched?: SearchedCells
  readonly failure?: string
}

/** The cells of some columns; neither field is there while they are read. */
export function useSearchedCells(
  grid: GridModel,
  cols: readonly number[],
): Pick<Reading, 'searched' | 'failure'> {
  const { rows } = grid
  // Compared by content: a new array with the same columns starts no new reading.
  const key = cols.join()
  const [reading, setReading] = useState<Reading>()
  const read = useEffectEvent(() => searchedCells(grid, cols))
  useEffect(() => {
    // Cleared by the cleanup, so that a slow earlier reading cannot overwrite a later one.
    let isWanted = true
    const keep = (outcome: Pick<Reading, 'searched' | 'failure'>) => {
      if (isWanted) setReading({ rows, key, ...outcome })
    }
    read().then(
      (searched) => keep({ searched }),
      (error: unknown) => keep({ failure: errorText(error) }),
    )
    return () => {
      isWanted = false
    }
  }, [rows, key])
  return reading?.rows === rows && reading.key === key ? reading : {}
}
