// Hands the text of a coding agent to the page. Pieces that arrive together are sent as one, as agents write
// faster than the page can read, and an answer that gets too long is cut off.

const MAX_LENGTH = 300_000

export class AnswerStream {
  readonly #tooLong = new AbortController()
  readonly #send: (text: string) => void
  #unsent = ''
  #length = 0

  constructor(send: (text: string) => void) {
    this.#send = send
  }

  /** Fires once the answer has reached its limit. What follows is dropped. */
  get isTooLong(): AbortSignal {
    return this.#tooLong.signal
  }

  add(text: string): void {
    const piece = text.slice(0, MAX_LENGTH - this.#length)
    if (!piece) return
    if (!this.#unsent) queueMicrotask(() => this.#sendAll())
    this.#unsent += piece
    this.#length += piece.length
    if (this.#length === MAX_LENGTH) this.#tooLong.abort()
  }

  #sendAll(): void {
    const text = this.#unsent
    this.#unsent = ''
    this.#send(text)
  }
}
