// Sends the rows of a result on while the server still has more, so that packing them and their way to the
// page take next to no time of their own.

import { RowPacker, type PackedRows, type SendRowsAhead } from '../shared/results/packed-rows'
import type { Row } from '../shared/results/query-result'

export class RowSender {
  readonly #packer = new RowPacker()
  #sentParts = 0
  #timer: NodeJS.Immediate | undefined

  constructor(private readonly send: SendRowsAhead) {}

  /** Takes all rows so far. The new ones are packed once the server has been asked for more. */
  readonly sendSoon = (rows: readonly Row[]): void => {
    clearImmediate(this.#timer)
    this.#timer = setImmediate(() => {
      for (const bytes of this.#packer.pack(rows, false)) this.send(this.#sentParts++, bytes)
    })
  }

  /** What was not sent yet stays in the result. */
  finish(rows: readonly Row[]): PackedRows {
    clearImmediate(this.#timer)
    const sent = Array.from({ length: this.#sentParts }, () => null)
    return {
      packed: [...sent, ...this.#packer.pack(rows, true)],
      count: rows.length,
      first: rows[0],
    }
  }
}
