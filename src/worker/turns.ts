// Whose turn is it, where several need the same thing? First come, first served.

export class Turns {
  #last: Promise<void> = Promise.resolve()
  #taken = 0

  /** Whether the next one has its turn at once. */
  get isFree(): boolean {
    return this.#taken === 0
  }

  /** Resolves, once it is the caller's turn, to the function that ends it. */
  async take(): Promise<() => void> {
    const before = this.#last
    let end!: () => void
    this.#last = new Promise((resolve) => (end = resolve))
    this.#taken++
    void this.#last.then(() => this.#taken--)
    await before
    return end
  }
}
