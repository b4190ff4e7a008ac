// Rows are packed once, in the database worker, and forwarded unopened: packing them anew in each
// process would nearly double the time of a large query. Only whoever shows the rows opens them. They travel
// in parts, each in a message of its own that goes ahead of the result: the page opens the first parts while
// the server still sends the last, and is never busy for longer than one part takes.

import { z } from 'zod'
import { encode } from '../protocol/encoding'
import { isListOfRows, QueryResult, type Row } from './query-result'

export interface PackedRows {
  readonly packed: readonly (Uint8Array | null)[] // null: this part was sent ahead, under its index
}

/** Takes one part; `part` is its index among the parts of the result. */
export type SendRowsAhead = (part: number, bytes: Uint8Array) => void

const FIRST_PART_ROWS = 100
const PART_BYTES = 100_000 // the browser passes a larger message on in pieces, which the page must join

export function packRows(rows: readonly Row[]): PackedRows {
  const packed: Uint8Array[] = []
  new RowPacker((part) => packed.push(part)).pack(rows, true)
  return { packed }
}

/** Packs the rows of one result as they come, in parts of much the same size. */
export class RowPacker {
  #packedRows = 0
  #partRows = FIRST_PART_ROWS

  constructor(private readonly onPart: (bytes: Uint8Array) => void) {}

  /**
   * Expects all rows so far, and packs the new ones. Those that fill no part yet wait for
   * the next call, unless `isLast`.
   */
  pack(rows: readonly Row[], isLast: boolean): void {
    while (this.#packedRows + (isLast ? 1 : this.#partRows) <= rows.length) {
      const partRows = rows.slice(this.#packedRows, this.#packedRows + this.#partRows)
      const part = encode(partRows)
      this.#packedRows += partRows.length
      this.#partRows = Math.max(1, Math.floor((partRows.length * PART_BYTES) / part.byteLength))
      this.onPart(part)
    }
  }
}

/** Sends the parts of a result ahead and returns it without them. Returns any other value as it is. */
export function sendRowsAhead(value: unknown, send: SendRowsAhead): unknown {
  const { rows } = (value ?? {}) as Partial<QueryResultInTransit>
  if (!rows || Array.isArray(rows) || !isPackedRows(rows) || rows.packed.length < 2) return value
  for (const [part, bytes] of rows.packed.entries()) if (bytes) send(part, bytes)
  return { ...(value as object), rows: { packed: rows.packed.map(() => null) } }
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
  const { packed } = value as Record<string, unknown>
  return (
    Array.isArray(packed) && packed.every((part) => part === null || part instanceof Uint8Array)
  )
}
