// What a procedure returns behind its first table. All its results share one limit for their size.

import type { FurtherResult, PgNotice } from '../../shared/results/query-result'
import {
  appendBoundedRows,
  emptyBoundState,
  MAX_RESULT_BYTES,
  MAX_RESULT_ROWS,
  type BoundState,
} from '../../shared/results/result-bounds'
import type { ReadOptions } from '../keep-rows'
import type { Arrived, Statement } from './statement'

const MOST_RESULTS = 200 // a procedure may select something in a loop

export class FurtherResults {
  readonly #kept = new Map<number, BoundState>()
  readonly #maxRows: number
  /**
   * Shared by all results, so a large early one leaves less for those after it.
   */
  #bytesLeft: number

  constructor({ maxRows = MAX_RESULT_ROWS, maxBytes = MAX_RESULT_BYTES }: ReadOptions) {
    this.#maxRows = maxRows
    this.#bytesLeft = maxBytes
  }

  keep({ rows, resultIndex }: Arrived): void {
    // Index 0 is the first table, so the further ones count from 1.
    if (resultIndex > MOST_RESULTS) return
    const kept = this.#kept.get(resultIndex) ?? emptyBoundState()
    this.#kept.set(resultIndex, kept)
    // Later rows are dropped too, so what is kept has no gap.
    if (kept.truncated) return
    const bytesBefore = kept.bytes
    // The limit counts what this result already holds. With 4 bytes kept and 10 left it is 14;
    // growing to 9 then leaves 5.
    appendBoundedRows(kept, rows, this.#maxRows, bytesBefore + this.#bytesLeft)
    this.#bytesLeft -= kept.bytes - bytesBefore
  }

  describe({ columnsOfResults }: Statement): { further?: FurtherResult[]; notices?: PgNotice[] } {
    const further = columnsOfResults.flatMap((columns, index): FurtherResult[] => {
      // The first table is not a further one, and a result without columns has nothing to show.
      // One with columns but no rows is still listed.
      if (index === 0 || columns.length === 0) return []
      const { rows = [], truncated = false } = this.#kept.get(index) ?? {}
      return [{ columns, rows, rowCount: rows.length, truncated }]
    })
    // Cuts the list to its limit and counts the rest: of 203 results, 200 stay and `left` is 3.
    const left = further.splice(MOST_RESULTS).length
    if (further.length === 0) return {}
    const message = `${left.toLocaleString('en-US')} more results were not shown (limit ${MOST_RESULTS}).`
    return { further, ...(left > 0 && { notices: [{ severity: 'NOTICE', message }] }) }
  }
}
