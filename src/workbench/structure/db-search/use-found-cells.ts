// Which of the shown cells hold what was searched? A text is compared at once. A regular expression runs in a
// worker, and marks nothing when it takes too long there.

import { useEffect, useMemo, useState } from 'react'
import { askWorker } from '../../base/ask-worker'
import { cellMatches, foundCellText } from './found-cells'
import MatchWorker from './match-worker?worker'
import type { SearchTerm } from './search-sql'

export const SHOWN_ROWS = 100

type Rows = readonly (readonly unknown[])[]

export function useFoundCells(
  rows: Rows,
  term: SearchTerm,
): (row: number, column: number) => boolean {
  const question = useMemo(() => ({ rows, term }), [rows, term])
  const [found, setFound] = useState<{ question: object; cells: boolean[][] }>()
  const isExpression = term.op === 'regex'
  useEffect(() => {
    if (!isExpression) return
    const { rows, term } = question
    const texts = rows.slice(0, SHOWN_ROWS).map((row) => row.map(foundCellText))
    return askWorker<boolean[][]>(new MatchWorker(), { texts, term }, (cells = []) =>
      setFound({ question, cells }),
    )
  }, [isExpression, question])
  if (!isExpression) return (row, column) => cellMatches(rows[row]?.[column], term)
  return (row, column) => found?.question === question && found.cells[row]?.[column] === true
}
