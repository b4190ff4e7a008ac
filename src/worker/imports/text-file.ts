// A text file of any size, read piece by piece.

import { createReadStream } from 'node:fs'

const CHUNK_BYTES = 128 * 1_024 // larger ones would keep the server waiting while we read them

export class TextFile {
  readonly #stream

  constructor(path: string) {
    this.#stream = createReadStream(path, { encoding: 'utf8', highWaterMark: CHUNK_BYTES })
  }

  get bytesRead(): number {
    return this.#stream.bytesRead
  }

  async *chunks(): AsyncGenerator<string> {
    let isFirst = true
    for await (const chunk of this.#stream as AsyncIterable<string>) {
      yield isFirst ? chunk.replace(/^\uFEFF/, '') : chunk
      isFirst = false
    }
  }

  close(): void {
    this.#stream.destroy()
  }
}
