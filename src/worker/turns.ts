// Whose turn is it, where several need the same thing? First come, first served.

export class Turns {
  #last: Promise<void> = Promise.resolve()

  /** Resolves, once it is the caller's turn, to the function that ends it. */
  async take(): Promise<() => void> {
    const before = this.#last
    let end!: () => void
    this.#last = new Promise((resolve) => (end = resolve))
    await before
    return end
  }
}
