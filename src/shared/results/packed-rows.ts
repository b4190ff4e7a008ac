// Rows are packed once, in the database worker, and forwarded unopened: packing them anew in each
// process would nearly double the time of a large query. Only whoever shows the rows opens them. They travel
// in parts, each in a message of its own that goes ahead of the result: the page takes one message of a
// megabyte four times as slowly, and the first parts arrive while the server still sends the last.

import { z } from 'zod'
import { encode } from '../protocol/encoding'
import { isListOfRows, QueryResult, type Row } from './query-result'

export interface PackedRows {
  readonly packed: readonly (Uint8Array | null)[] // null: this part was sent ahead, under its index
  readonly count: number
  readonly first: Row | undefined // tells what the cells look like without opening the rest
}

/** Takes one part; `part` is its index among the parts of the result. */
export type SendRowsAhead = (part: number, bytes: Uint8Array) => void

const FIRST_PART_ROWS = 100
const PART_BYTES = 40_000 // from 45,000 on, a message takes the page twice as long for each byte

export function packRows(rows: readonly Row[]): PackedRows {
  return { packed: new RowPacker().pack(rows, true), count: rows.length, first: rows[0] }
}

/** Packs the rows of one result as they come, in parts of much the same size. */
export class RowPacker {
  #packedRows = 0
  #partRows = FIRST_PART_ROWS

  /** Takes all rows so far. Those that fill no part yet wait for the next call, until it is the last. */
  pack(rows: readonly Row[], isLast: boolean): Uint8Array[] {
    const parts: Uint8Array[] = []
    while (this.#packedRows + (isLast ? 1 : this.#partRows) <= rows.length) {
      const partRows = rows.slice(this.#packedRows, this.#packedRows + this.#partRows)
      const part = encode(partRows)
      parts.push(part)
      this.#packedRows += partRows.length
      this.#partRows = Math.max(1, Math.floor((partRows.length * PART_BYTES) / part.byteLength))
    }
    return parts
  }
}

/** The result without the parts that it still carried, which are sent ahead. Any other value as it is. */
export function sendRowsAhead(value: unknown, send: SendRowsAhead): unknown {
  const { rows } = (value ?? {}) as Partial<QueryResultInTransit>
  if (!rows || Array.isArray(rows) || !isPackedRows(rows) || rows.packed.length < 2) return value
  for (const [part, bytes] of rows.packed.entries()) if (bytes) send(part, bytes)
  return { ...(value as object), rows: { ...rows, packed: rows.packed.map(() => null) } }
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
    packed.every((part) => part === null || part instanceof Uint8Array) &&
    Number.isSafeInteger(count) &&
    (first === undefined ? count === 0 : Array.isArray(first))
  )
}
