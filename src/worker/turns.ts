// Whose turn is it, where several need the same thing? First come, first served.

const LONG_WAIT_MS = 1_000

export class Turns {
  #last: Promise<void> = Promise.resolve()

  /** Resolves, once it is the caller's turn, to the function that ends it. `onLongWait` is called if that takes long. */
  async take(onLongWait = () => {}): Promise<() => void> {
    const before = this.#last
    let end!: () => void
    this.#last = new Promise((resolve) => (end = resolve))
    const timer = setTimeout(onLongWait, LONG_WAIT_MS)
    await before
    clearTimeout(timer)
    return end
  }
}
