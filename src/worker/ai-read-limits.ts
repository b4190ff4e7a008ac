// How many rows an AI read may return. PostgreSQL keeps a larger number of its own.

import { MAX_RESULT_ROWS } from '../shared/results/result-bounds'

const ROWS_WHEN_NOT_ASKED = 1_000

export interface ReadLimits {
  readonly maxRows: number
  readonly rowCeiling: number
}

export function aiReadOpts({ maxRows }: { maxRows?: number | undefined } = {}): ReadLimits {
  return maxRows === undefined
    ? { maxRows: ROWS_WHEN_NOT_ASKED, rowCeiling: MAX_RESULT_ROWS }
    : { maxRows, rowCeiling: maxRows }
}
