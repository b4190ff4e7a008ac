// A text file of any size, read piece by piece.

import { createReadStream } from 'node:fs'
import { endOfWholeCharacters, NotUtf8Error, readUtf8 } from '../../shared/imports/read-utf8'
import { whileDiskAnswers } from '../while-disk-answers'

const CHUNK_BYTES = 128 * 1_024 // larger ones would keep the server waiting while we read them

export class TextFile {
  readonly #stream

  constructor(
    path: string,
    private readonly isCancelled: () => boolean,
  ) {
    this.#stream = createReadStream(path, { highWaterMark: CHUNK_BYTES })
  }

  get bytesRead(): number {
    return this.#stream.bytesRead
  }

  /** Fails at the first fault when it is no UTF-8 text; what comes before is read. */
  async *chunks(): AsyncGenerator<string> {
    let isFirst = true
    let rest: Buffer = Buffer.alloc(0) // of a character that goes on in the next piece
    try {
      const pieces = this.#stream[Symbol.asyncIterator]() as AsyncIterator<Buffer, undefined>
      for (;;) {
        const { value: piece } = await whileDiskAnswers(pieces.next(), this.isCancelled)
        if (!piece) break
        const bytes = rest.length > 0 ? Buffer.concat([rest, piece]) : piece
        const end = endOfWholeCharacters(bytes)
        rest = bytes.subarray(end)
        const text = readUtf8(bytes.subarray(0, end))
        yield isFirst ? text.replace(/^\uFEFF/, '') : text
        isFirst = false
      }
      if (rest.length > 0) yield readUtf8(rest)
    } catch (error) {
      if (error instanceof NotUtf8Error) yield error.readable
      throw error
    }
  }

  close(): void {
    this.#stream.destroy()
  }
}
