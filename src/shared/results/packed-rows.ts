// Rows are packed once, in the database worker, and forwarded unopened: packing them anew in each
// process would nearly double the time of a large query. Only whoever shows the rows opens them.

import { z } from 'zod'
import { encode } from '../protocol/encoding'
import { isListOfRows, QueryResult, type Row } from './query-result'

export interface PackedRows {
  readonly packed: Uint8Array[] // in parts: all texts in one go would take twice as long
  readonly count: number
  readonly first: Row | undefined // tells what the cells look like without opening the rest
}

const ROWS_PER_PART = 100

export function packRows(rows: Row[]): PackedRows {
  const packed: Uint8Array[] = []
  for (let start = 0; start < rows.length; start += ROWS_PER_PART) {
    packed.push(encode(rows.slice(start, start + ROWS_PER_PART)))
  }
  return { packed, count: rows.length, first: rows[0] }
}

export const QueryResultInTransit = z.object({
  ...QueryResult.shape,
  rows: z.custom<Row[] | PackedRows>(
    (rows) => isListOfRows(rows) || isPackedRows(rows),
    'Invalid input: expected a list of rows',
  ),
})
export type QueryResultInTransit = z.infer<typeof QueryResultInTransit>

function isPackedRows(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false
  const { packed, count, first } = value as Record<string, unknown>
  return (
    Array.isArray(packed) &&
    packed.every((part) => part instanceof Uint8Array) &&
    Number.isSafeInteger(count) &&
    (first === undefined ? count === 0 : Array.isArray(first))
  )
}
