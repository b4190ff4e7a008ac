// Cuts the bytes of a program into lines. A line that is too long is left out and counted, and never kept in
// memory; a character that arrives in two halves stays whole.

const LINE_FEED = 10

export class LineReader {
  skippedLines = 0
  readonly #onLine: (line: string) => void
  readonly #maxBytes: number
  #pieces: Buffer[] = []
  #length = 0
  #isSkipping = false

  constructor(onLine: (line: string) => void, maxBytes: number) {
    this.#onLine = onLine
    this.#maxBytes = maxBytes
  }

  read(bytes: Buffer): void {
    let start = 0
    for (;;) {
      const end = bytes.indexOf(LINE_FEED, start)
      this.#keep(bytes.subarray(start, end === -1 ? undefined : end))
      if (end === -1) return
      this.finish()
      start = end + 1
    }
  }

  /** Hands over the last line, which may lack its line feed. Empty lines are left out. */
  finish(): void {
    const line = Buffer.concat(this.#pieces).toString('utf8').replace(/\r$/, '')
    this.#pieces = []
    this.#length = 0
    this.#isSkipping = false
    if (line) this.#onLine(line)
  }

  #keep(piece: Buffer): void {
    if (this.#isSkipping) return
    this.#length += piece.length
    if (this.#length <= this.#maxBytes) {
      this.#pieces.push(piece)
      return
    }
    this.#isSkipping = true
    this.#pieces = []
    this.skippedLines++
  }
}
