// Sends the rows of a result on while the server still has more, so that packing them and their way to the
// page take next to no time of their own.

import {
  packRows,
  RowPacker,
  type PackedRows,
  type SendRowsAhead,
} from '../shared/results/packed-rows'
import type { Row } from '../shared/results/query-result'

export class RowSender {
  readonly #packer = new RowPacker((bytes) => this.send(this.#sentParts++, bytes))
  #sentParts = 0
  #timer: NodeJS.Immediate | undefined
  #failure: unknown

  constructor(private readonly send: SendRowsAhead) {}

  /** Takes all rows so far. The new ones are packed once the server has been asked for more. */
  readonly sendSoon = (rows: readonly Row[]): void => {
    clearImmediate(this.#timer)
    this.#timer = setImmediate(() => {
      try {
        this.#packer.pack(rows, false)
      } catch (error) {
        this.#failure ??= error // thrown here, it would end the worker instead of the statement
      }
    })
  }

  /**
   * Returns the packed rows. If parts were sent before, the rest is sent too and the result holds only
   * their number.
   */
  finish(rows: readonly Row[]): PackedRows {
    clearImmediate(this.#timer)
    if (this.#failure !== undefined) throw this.#failure
    if (this.#sentParts === 0) return packRows(rows)
    this.#packer.pack(rows, true)
    return { packed: Array.from({ length: this.#sentParts }, () => null) }
  }
}
